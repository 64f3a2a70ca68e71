import { setTimeout as wait } from "node:timers/promises";
import type { Rect, ShellWindow } from "@vantorel/shell";
import { BASE_WINDOW_ASPECT, BASE_WINDOW_HEIGHT } from "./windowDefaults.js";
import { bestWorkArea, isManagedWindowLayout, type WorkArea } from "./workAreas.js";

const MAX_PANEL_EXTENSION = 420; // px
const RESIZE_WAIT_MS = 140; // a platform that is slower than this doesn't hold the page up

/** The extra height that the live note's page asks for while its toolbar is taller than usual. */
export interface WindowPanelState {
  /** Outer height without the extension. */
  baseHeight: number;
  extension: number;
  /** How far the window stands above its place, so that the extension stays on the screen. */
  raisedBy: number;
  /** What the screen has no room for of base and extension; the page makes its note smaller instead. */
  cutBy: number;
  /** The platform owned the bounds when they were last looked at. */
  managedLayout: boolean;
  reconcileScheduled: boolean;
  /** The newest height change restores the aspect ratio; those it has overtaken leave it alone. */
  boundsRevision: number;
  /** Height changes that haven't settled: until then the window's height says nothing about its base. */
  changing: number;
  /** The part of the content's height that the base ratio doesn't count; measured once. */
  aspectInsetHeight?: number;
  readonly workAreas: () => readonly WorkArea[];
}

const baseHeightOf = (height: number) => Math.max(BASE_WINDOW_HEIGHT, height);

/** For a window of this height without extension. */
export function createPanelState(height: number, workAreas: () => readonly WorkArea[]): WindowPanelState {
  return {
    baseHeight: baseHeightOf(height),
    extension: 0,
    raisedBy: 0,
    cutBy: 0,
    managedLayout: false,
    reconcileScheduled: false,
    boundsRevision: 0,
    changing: 0,
    workAreas,
  };
}

/** Lets the base height follow the user, and applies the extension when the platform gives the bounds back. */
export function followPanelBounds(window: ShellWindow, panel: WindowPanelState): void {
  const follow = () => {
    if (isManagedWindowLayout(window)) panel.managedLayout = true;
    else if (panel.managedLayout) schedulePanelBoundsReconciliation(window, panel);
    else if (!panel.changing)
      panel.baseHeight = baseHeightOf(window.bounds.height + panel.cutBy - panel.extension);
  };
  window.on("resize", follow);
  window.on("state", follow);
  window.on("move", () => {
    const isOwnMove = panel.changing || panel.managedLayout || isManagedWindowLayout(window);
    if (!isOwnMove) panel.raisedBy = 0; // the user has found another place
  });
}

/** Grants as much of the requested extension as there may be; resolves when the window has that height. */
export async function setPanelExtension(
  window: ShellWindow,
  panel: WindowPanelState,
  requested: unknown,
): Promise<number> {
  const extension = Number.isFinite(requested)
    ? Math.min(MAX_PANEL_EXTENSION, Math.max(0, Math.round(requested as number)))
    : 0;
  const previous = panel.extension;
  panel.extension = extension;
  if (isManagedWindowLayout(window)) {
    panel.managedLayout = true;
    return extension;
  }
  if (previous === 0 && !panel.managedLayout && !panel.changing)
    panel.baseHeight = baseHeightOf(window.bounds.height);
  await setPanelHeightPreservingWidth(window, panel, panel.baseHeight + extension);
  return extension;
}

/** With an aspect ratio in force the platform would widen the window, so the ratio rests meanwhile. */
export async function setPanelHeightPreservingWidth(
  window: ShellWindow,
  panel: WindowPanelState,
  targetHeight: number,
): Promise<void> {
  const { width, height } = window.contentBounds;
  panel.aspectInsetHeight ??= Math.max(0, height - width / BASE_WINDOW_ASPECT);
  panel.boundsRevision++;
  const revision = panel.boundsRevision;
  /** What the window still lacks of its height where the platform takes longer. */
  let missing = 0;
  panel.changing++;
  try {
    await window.setAspectRatio(null);
    const place = placeFor(targetHeight, window.bounds, panel);
    // While another change is under way, the present height is one that is about to go.
    if (window.bounds.height !== place.height || panel.changing > 1) {
      const isSettled = await Promise.race([
        window.setBounds(place).then(() => true),
        wait(RESIZE_WAIT_MS, false, { ref: false }),
      ]);
      if (!isSettled) missing = place.height - window.bounds.height;
    }
  } finally {
    panel.changing--;
    if (!window.destroyed && panel.boundsRevision === revision)
      await window.setAspectRatio(aspectRatioOf(window, panel, missing));
  }
}

/**
 * Up as far as the screen's lower edge asks for, and down again afterwards. It doesn't become higher than the screen: nobody
 * could get at the tools below that.
 */
function placeFor(wanted: number, bounds: Rect, panel: WindowPanelState): Rect {
  const area = bestWorkArea(panel.workAreas(), bounds);
  const height = Math.min(wanted, Math.max(area.height, bounds.height));
  panel.cutBy = wanted - height;
  const home = bounds.y + panel.raisedBy;
  // A window that the user has pushed over the edge needs no more room than it had.
  const bottom = Math.max(area.y + area.height, home + panel.baseHeight);
  const y = Math.max(Math.min(home, area.y), Math.min(home, bottom - height));
  panel.raisedBy = home - y;
  return { ...bounds, y, height };
}

/** The ratio of the height that is on its way: with that of the present one, the platform would refuse it. */
function aspectRatioOf({ contentBounds }: ShellWindow, panel: WindowPanelState, missing: number): number {
  if (panel.extension === 0) return BASE_WINDOW_ASPECT;
  return contentBounds.width / Math.max(1, contentBounds.height + missing - (panel.aspectInsetHeight ?? 0));
}

/** Applies base height and extension in the next turn, however often it is asked for in this one. */
export function schedulePanelBoundsReconciliation(window: ShellWindow, panel: WindowPanelState): void {
  if (panel.reconcileScheduled) return;
  panel.reconcileScheduled = true;
  setImmediate(() => {
    panel.reconcileScheduled = false;
    if (window.destroyed || isManagedWindowLayout(window)) return;
    panel.managedLayout = false;
    setPanelHeightPreservingWidth(window, panel, panel.baseHeight + panel.extension).catch(() => {});
  });
}
