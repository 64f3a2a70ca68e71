/** Milliseconds that tools take to fade out before their place closes. */
const FADE_MS = 150;

export interface PanelHost {
  /** Asks for a window that is this much higher, in pixels; missing where windows can't change their size. */
  setPanelExtension: ((pixels: number) => Promise<unknown>) | undefined;
  /** Holds the note at its height while the window and the tray change theirs. */
  hold(): void;
  release(): void;
}

export interface PanelTransition {
  /** Height of the tray above its lowest, in pixels. */
  extension: number;
  /** Old tools fade out first. */
  isFading?: boolean;
  /** Gives the tray its new form, before the window follows. */
  apply(): void;
  /** The window has its new size. */
  done?(): void;
}

/**
 * Tools that need more room make the window taller instead of the note smaller. A newer transition takes the place of
 * one that still waits for the window.
 */
export class PanelTransitions {
  #generation = 0;
  #timer: number | undefined;
  #requested = 0;

  constructor(readonly host: PanelHost) {}

  start({ extension, isFading = false, apply, done }: PanelTransition): void {
    const isCurrent = this.#begin();
    this.host.hold();
    const change = () => {
      this.#timer = undefined;
      this.#requested = extension;
      apply();
      this.#resize(() => {
        if (!isCurrent()) return;
        done?.();
        afterFrames(2, () => isCurrent() && this.host.release());
      });
    };
    if (isFading) this.#timer = window.setTimeout(change, FADE_MS);
    else change();
  }

  /** Tools that are still fading out stay after all; false when there are none. */
  cancelFading(): boolean {
    if (this.#timer === undefined) return false;
    const isCurrent = this.#begin();
    afterFrames(2, () => isCurrent() && this.host.release());
    return true;
  }

  /** Keeps the window in step with a tray that changed its height by itself. */
  follow(extension: number): void {
    if (Math.abs(extension - this.#requested) < 0.5) return;
    this.#requested = extension;
    this.#resize(() => {});
  }

  close(): void {
    this.#begin();
    this.host.release();
    this.follow(0);
  }

  #begin(): () => boolean {
    window.clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#generation++;
    const generation = this.#generation;
    return () => generation === this.#generation;
  }

  /** A window that refuses is one that keeps its size. */
  #resize(done: () => void): void {
    const { setPanelExtension } = this.host;
    const settle = () => afterFrames(1, done);
    if (setPanelExtension) setPanelExtension(this.#requested).then(settle, settle);
    else done();
  }
}

function afterFrames(count: number, call: () => void): void {
  requestAnimationFrame(() => (count > 1 ? afterFrames(count - 1, call) : call()));
}
