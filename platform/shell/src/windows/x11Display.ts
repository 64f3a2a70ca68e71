import x11, { type Client, type WindowEvent } from "x11";
import type { Rect } from "../types.js";

const ATOMS = [
  "ATOM",
  "CARDINAL",
  "STRING",
  "UTF8_STRING",
  "WINDOW",
  "WM_CHANGE_STATE",
  "WM_CLASS",
  "WM_NORMAL_HINTS",
  "WM_SIZE_HINTS",
  "WM_STATE",
  "WM_TRANSIENT_FOR",
  "_MOTIF_WM_HINTS",
  "_NET_ACTIVE_WINDOW",
  "_NET_CLIENT_LIST",
  "_NET_FRAME_EXTENTS",
  "_NET_WM_ICON",
  "_NET_WM_NAME",
  "_NET_WM_PID",
  "_NET_WM_STATE",
  "_NET_WM_STATE_ABOVE",
  "_NET_WM_STATE_FULLSCREEN",
  "_NET_WM_STATE_HIDDEN",
  "_NET_WM_STATE_MAXIMIZED_HORZ",
  "_NET_WM_STATE_MAXIMIZED_VERT",
  "_NET_WM_USER_TIME",
  "_NET_WORKAREA",
] as const;
export type AtomName = (typeof ATOMS)[number];

const ANY_TYPE = 0;
/** Enough 32-bit values for the longest list that is read, the pixels of an icon. */
const MAX_PROPERTY_UNITS = 2 ** 16;

/** Such requests are acted on even while the user is busy in another window. */
const FROM_PAGER = 2;

/** Bytes of a property that is a list of 32-bit values. */
export const units = (values: readonly number[]): Buffer =>
  Buffer.from(Uint32Array.from(values, (value) => value >>> 0).buffer);

/**
 * A connection to the X server, beside the browser's own. Any client may read and change the windows of
 * another: so the shell reaches what the browser's control protocol doesn't offer.
 */
export class X11Display {
  readonly #client: Client;
  readonly #atoms: Readonly<Record<AtomName, number>>;
  readonly #watchers = new Map<number, (event: WindowEvent) => void>();
  readonly root: number;

  private constructor(client: Client, root: number, atoms: Record<AtomName, number>) {
    this.#client = client;
    this.#atoms = atoms;
    this.root = root;
    client.on("event", (event) => this.#watchers.get(event.wid)?.(event));
  }

  /** Fails when no X server answers there. */
  static async connect(name: string): Promise<X11Display> {
    const { client, screen } = await new Promise<x11Connection>((done, fail) => {
      // Errors about windows that have gone meanwhile are of no interest; unheard they would end the process.
      x11
        .createClient({ display: name }, (error, display) => (error ? fail(error) : done(display)))
        .on("error", fail);
    });
    client.atoms = {}; // the library remembers them for all servers together, where they differ
    const atoms = await Promise.all(
      ATOMS.map((atom) => ask<number>((reply) => client.InternAtom(false, atom, reply))),
    );
    const byName = Object.fromEntries(ATOMS.map((atom, i) => [atom, atoms[i]])) as Record<AtomName, number>;
    return new X11Display(client, screen[0]!.root, byName);
  }

  close(): void {
    this.#watchers.clear();
    this.#client.terminate();
  }

  /** Calls back at each change of the window's place, size, visibility, properties and focus, until `unwatch`. */
  watch(window: number, changed: (event: WindowEvent) => void): void {
    this.#watchers.set(window, changed);
    const { StructureNotify, PropertyChange, FocusChange } = x11.eventMask;
    this.#client.ChangeWindowAttributes(window, {
      eventMask: StructureNotify | PropertyChange | FocusChange,
    });
  }

  /** Calls back when displays have come or gone, or panels leave another part of them free. */
  watchScreens(changed: () => void): void {
    this.watch(this.root, (event) => {
      if (event.name === "ConfigureNotify" || this.isChangeOf("_NET_WORKAREA", event)) changed();
    });
  }

  isChangeOf(property: AtomName, { atom }: WindowEvent): boolean {
    return atom === this.#atoms[property];
  }

  unwatch(window: number): void {
    this.#watchers.delete(window);
  }

  /** The bytes of a property; none when it is not set. Fails when the window has gone. */
  async bytes(window: number, name: AtomName): Promise<Buffer> {
    const property = await ask<{ data: Buffer }>((reply) =>
      this.#client.GetProperty(0, window, this.#atoms[name], ANY_TYPE, 0, MAX_PROPERTY_UNITS, reply),
    );
    return property.data;
  }

  /** A property that is a list of 32-bit values. */
  async values(window: number, name: AtomName): Promise<number[]> {
    const data = await this.bytes(window, name);
    return Array.from({ length: data.length >> 2 }, (_, i) => data.readUInt32LE(i * 4));
  }

  /** The names among `candidates` whose atoms the property lists. */
  async atomNames<Name extends AtomName>(
    window: number,
    property: AtomName,
    candidates: readonly Name[],
  ): Promise<Set<Name>> {
    const values = await this.values(window, property);
    return new Set(candidates.filter((name) => values.includes(this.#atoms[name])));
  }

  setBytes(window: number, name: AtomName, type: AtomName, data: Buffer, unit: 8 | 32): void {
    this.#client.ChangeProperty(0, window, this.#atoms[name], this.#atoms[type], unit, data);
  }

  setValues(window: number, name: AtomName, type: AtomName, values: readonly number[]): void {
    this.setBytes(window, name, type, units(values), 32);
  }

  setAtoms(window: number, name: AtomName, names: readonly AtomName[]): void {
    this.setValues(
      window,
      name,
      "ATOM",
      names.map((atom) => this.#atoms[atom]),
    );
  }

  /** Asks the window manager for something; numbers and names of atoms are the five values of the message. */
  tellManager(window: number, name: AtomName, values: readonly (number | AtomName)[]): void {
    const data = values.map((value) => (typeof value === "number" ? value : this.#atoms[value]));
    this.#client.SendClientMessage(this.root, window, this.#atoms[name], 32, data);
  }

  /** What the server shows, "#rrggbb", until the window has drawn itself anew. */
  setBackground(window: number, color: string): void {
    const opaque = 0xff000000;
    this.#client.ChangeWindowAttributes(window, {
      backgroundPixel: (opaque | Number.parseInt(color.slice(1), 16)) >>> 0,
    });
  }

  /** The window stays above its parent and is listed with it. */
  setParent(window: number, parent: number): void {
    this.setValues(window, "WM_TRANSIENT_FOR", "WINDOW", [parent]);
  }

  /** Brings the window to the top and focuses it; also restores a minimised one. */
  activate(window: number): void {
    this.tellManager(window, "_NET_ACTIVE_WINDOW", [FROM_PAGER, 0, 0, 0, 0]);
  }

  /** The window in which the user is, of whatever program; null for none. */
  async activeWindow(): Promise<number | null> {
    return (await this.values(this.root, "_NET_ACTIVE_WINDOW"))[0] || null;
  }

  /** Brings the window to the top, and leaves the keyboard where it is. */
  raise(window: number): void {
    this.#client.RaiseWindow(window);
  }

  configure(window: number, rect: Partial<Rect>): void {
    this.#client.ConfigureWindow(window, rect);
  }

  map(window: number): void {
    this.#client.MapWindow(window);
  }

  unmap(window: number): void {
    this.#client.UnmapWindow(window);
  }

  /** Place on the screen and size, without the frame that a window manager draws. */
  async geometry(window: number): Promise<Rect> {
    const [size, place] = await Promise.all([
      ask<{ width: number; height: number }>((reply) => this.#client.GetGeometry(window, reply)),
      ask<{ destX: number; destY: number }>((reply) =>
        this.#client.TranslateCoordinates(window, this.root, 0, 0, reply),
      ),
    ]);
    return { x: place.destX, y: place.destY, width: size.width, height: size.height };
  }

  /** The window that has the keyboard. */
  async focus(): Promise<number> {
    return (await ask<{ focus: number }>((reply) => this.#client.GetInputFocus(reply))).focus;
  }

  async isMapped(window: number): Promise<boolean> {
    const attributes = await ask<{ mapState: number }>((reply) =>
      this.#client.GetWindowAttributes(window, reply),
    );
    return attributes.mapState !== 0;
  }

  /** The part of the screen that panels leave free. */
  async workArea(): Promise<Rect & { primary: boolean }> {
    const [x, y, width, height] = await this.values(this.root, "_NET_WORKAREA");
    if (height === undefined) return { ...(await this.geometry(this.root)), primary: true };
    return { x: x!, y: y!, width: width!, height, primary: true };
  }

  /** The windows of the desktop; without a window manager the children of the root that are shown. */
  async topWindows(): Promise<number[]> {
    const managed = await this.values(this.root, "_NET_CLIENT_LIST");
    if (managed.length > 0) return managed;
    const { children } = await ask<{ children: number[] }>((reply) =>
      this.#client.QueryTree(this.root, reply),
    );
    // A manager without windows looks like none. One that its program is about to show is on its way there.
    const shown = await Promise.all(children.map((id) => this.isMapped(id).catch(() => false)));
    return children.filter((_id, at) => shown[at]);
  }
}

type x11Connection = Parameters<Parameters<typeof x11.createClient>[1]>[1];

/** One request with its answer. */
function ask<Value>(
  send: (reply: (error: Error | null | undefined, value: Value) => boolean) => void,
): Promise<Value> {
  return new Promise((done, fail) =>
    send((error, value) => {
      if (error) fail(error);
      else done(value);
      return true; // handled: not an error of the connection
    }),
  );
}
