/** The part of the X client library that the shell uses. */
declare module "x11" {
  // Returning true marks the error as handled; otherwise the library also emits it as the client's
  // "error" event.
  type Reply<Value> = (error: Error | null | undefined, value: Value) => boolean | undefined;
  interface Property {
    type: number;
    data: Buffer;
  }
  export interface WindowEvent {
    name: string;
    wid: number;
    /** Of a property that has changed. */
    atom?: number;
  }
  export interface Client {
    on(event: "event", run: (event: WindowEvent) => void): void;
    on(event: "error", run: (error: Error) => void): void;
    atoms: Record<string, number>;
    /**
     * With `onlyIfExists` false the server creates a missing atom, so the number in the reply is
     * never 0.
     */
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    /**
     * `offset` and `length` count 32-bit units, not bytes: a length of 65536 reads up to 262144
     * bytes.
     */
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<Property>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, unit: 8 | 32, data: Buffer): void;
    /**
     * A new `eventMask` replaces this client's earlier one for the window, so one call must name
     * every event wanted.
     */
    ChangeWindowAttributes(window: number, values: { eventMask?: number; backgroundPixel?: number }): void;
    GetInputFocus(reply: Reply<{ focus: number }>): void;
    /**
     * `mapState` is 0 only for an unmapped window; one that is mapped inside an unmapped parent
     * gives 1.
     */
    GetWindowAttributes(window: number, reply: Reply<{ mapState: number }>): void;
    GetGeometry(drawable: number, reply: Reply<{ width: number; height: number }>): void;
    /**
     * Translating 0, 0 to the root gives the place on the screen even inside a manager's frame,
     * where GetGeometry's own position is relative to the parent.
     */
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      reply: Reply<{ destX: number; destY: number }>,
    ): void;
    QueryTree(window: number, reply: Reply<{ children: number[] }>): void;
    SendClientMessage(
      destination: number,
      window: number,
      type: number,
      format: 32,
      data: number[],
      eventMask?: number,
    ): void;
    ConfigureWindow(window: number, values: Partial<Record<"x" | "y" | "width" | "height", number>>): void;
    MapWindow(window: number): void;
    RaiseWindow(window: number): void;
    UnmapWindow(window: number): void;
    terminate(): void;
  }
  export interface Display {
    client: Client;
    screen: { root: number }[];
  }
  // Returns before the connection stands, so an "error" listener can be attached in time.
  export function createClient(
    options: { display: string },
    connected: (error: Error | undefined, display: Display) => void,
  ): Client;
  export const eventMask: Record<"StructureNotify" | "PropertyChange" | "FocusChange", number>;
  const x11: { createClient: typeof createClient; eventMask: typeof eventMask };
  export default x11;
}
