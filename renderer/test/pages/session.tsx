/*
 * Runs a sync session in the page and puts it on window for the tests. With "board" in the address
 * the session is auxiliary and nothing is drawn; otherwise an editor shows the live note and
 * writes each edit back into the session's document.
 */
import { createRoot } from "react-dom/client";
import { RichTextEditor } from "../../src/editors/index.js";
import type { DesktopSyncSession } from "../../src/sync/session/desktopSyncSession.js";
import { useSyncSession } from "../../src/sync/session/useSyncSession.js";
import { createWindowEnvironment } from "./plainEnvironment.js";
import "../../src/styles/base.css";

declare global {
  interface Window {
    session: DesktopSyncSession;
  }
}

const parameters = new URLSearchParams(location.search);

/** The live note of the main window; the pin board has the session alone. */
function SessionPage() {
  const isBoard = parameters.has("board");
  // Called before the early return below, because hooks have to run in the same order on each
  // render.
  const session = useSyncSession({ auxiliary: isBoard }, createWindowEnvironment);
  window.session = session;
  const { live } = session.document;
  if (isBoard) return null;
  return (
    <RichTextEditor
      editable
      text={live.text}
      richText={live.richText}
      attachments={live.attachments}
      onChange={(text, richText, attachments) =>
        session.setDocument((document) => {
          // Live and active get the very same object, so the two cannot differ after an edit.
          const changed = { ...document.live, text, richText, attachments, updatedAt: Date.now() };
          return { ...document, live: changed, active: changed };
        })
      }
    />
  );
}

createRoot(document.getElementById("root")!).render(<SessionPage />);
