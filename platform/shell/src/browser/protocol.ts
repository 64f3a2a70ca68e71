/** The events of the browser's control protocol that the shell listens to, as far as it reads them. */
export interface DevToolsEvents {
  "Target.attachedToTarget": {
    sessionId: string;
    targetInfo: { targetId: string; type: string; url: string };
    waitingForDebugger: boolean;
  };
  "Target.detachedFromTarget": { sessionId: string };
  "Fetch.requestPaused": PausedRequest;
  "Page.frameNavigated": {
    frame: { parentId?: string; url: string; urlFragment?: string; unreachableUrl?: string };
  };
  "Page.navigatedWithinDocument": { frameId: string; url: string };
  "Page.lifecycleEvent": { frameId: string; name: string };
  "Page.loadEventFired": object;
  "Page.windowOpen": { url: string };
  "Page.javascriptDialogOpening": { type: string };
  "Page.fileChooserOpened": { backendNodeId: number };
  "Inspector.targetCrashed": object;
  "Runtime.executionContextCreated": {
    context: { id: number; name: string; auxData: { frameId: string } };
  };
  "Runtime.bindingCalled": { name: string; payload: string };
}

export interface PausedRequest {
  requestId: string;
  request: { url: string; urlFragment?: string; method: string };
  frameId: string;
  resourceType: string;
  /** Set when this request follows a redirect of that one. */
  redirectedRequestId?: string;
  /** These two are set when the answer, not the request, was stopped. */
  responseErrorReason?: string;
  responseStatusCode?: number;
}
