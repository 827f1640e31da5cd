// The package `x11` brings no types. This lists what Tavlo uses of it; add requests here as they are needed.
declare module 'x11' {
  import type { EventEmitter } from 'node:events';
  import type { Socket } from 'node:net';

  /** Returning true from an error callback says that the error was expected; otherwise it is emitted as `error`. */
  type Reply<Value> = (error: Error | null | undefined, value: Value) => unknown;
  // For requests that the X server doesn't answer. The callback can only learn of an error; null
  // or a missing argument means that there was none.
  type Done = (error?: Error | null) => unknown;

  /** The fields of all events together. Each event has only some of them. A mouse button is in `keycode`. */
  export type XEvent = {
    type: number;
    name: string;
    wid: number;
    rawData: Buffer;
    data: number[];
    overrideRedirect: boolean | number;
  } & Record<
    | 'aboveSibling'
    | 'atom'
    | 'buttons'
    | 'child'
    | 'count'
    | 'detail'
    | 'event'
    | 'format'
    | 'height'
    | 'keycode'
    | 'message_type'
    | 'mode'
    | 'owner'
    | 'parent'
    | 'property'
    | 'requestor'
    | 'root'
    | 'rootx'
    | 'rooty'
    | 'selection'
    | 'state'
    | 'target'
    | 'time'
    | 'wid1'
    | 'width'
    | 'x'
    | 'y',
    number
  >;
  // `format` is the size of an item in bits: 8, 16 or 32. A property that doesn't exist is no
  // error but comes with `type` 0 and empty data. If `bytesAfter` isn't 0, the value was longer
  // than the part that was asked for.
  export type XProperty = { type: number; format: number; bytesAfter: number; data: Buffer };
  export type XVisual = { vid: number; class: number; red_mask: number; green_mask: number; blue_mask: number };
  export type XScreen = {
    root: number;
    root_visual: number;
    root_depth: number;
    default_colormap: number;
    white_pixel: number;
    black_pixel: number;
    pixel_width: number;
    pixel_height: number;
    /**
     * The outer key is a depth in bits and the inner one a visual ID. Both are strings when
     * listed, so convert them before passing them to a request.
     */
    depths: Record<string, Record<string, XVisual>>;
  };
  export type XDisplay = {
    client: XClient;
    screen: XScreen[];
    /**
     * Calls of `GetKeyboardMapping` must stay within these two keycodes. From 8 to 255, for
     * example, the count is 255 - 8 + 1 = 248.
     */
    min_keycode: number;
    max_keycode: number;
    /**
     * Counted in units of four bytes, so 65535 allows 262,140 bytes, including the request's own
     * header. Larger images and properties have to be sent in pieces.
     */
    max_request_length: number;
    /** The IDs of this connection consist of `resource_base` and some of the bits of `resource_mask`. */
    resource_base: number;
    resource_mask: number;
  };
  // The server assigns these numbers when it runs, so compare an event's `type` with `firstEvent`
  // plus the extension's own offset, not with a constant.
  export type XExtension = { majorOpcode: number; firstEvent: number };
  export type XShape = XExtension & {
    /** Rectangles are `[x, y, width, height]`. */
    Rectangles(operation: number, kind: number, id: number, x: number, y: number, rectangles: number[][]): void;
  };
  export type XRandr = XExtension & { SelectInput(id: number, mask: number): void };
  export type XComposite = XExtension & {
    RedirectWindow(id: number, mode: number): void;
    UnredirectWindow(id: number): void;
    /**
     * `pixmap` is a new ID from `AllocID`. The name stays with the window's contents of that
     * moment: after a resize or another mapping, the window has a new pixmap, which needs a new
     * name. Each one is freed with `FreePixmap`.
     */
    NameWindowPixmap(id: number, pixmap: number): void;
  };
  // Each channel has 16 bits, from 0 to 65535, so full intensity isn't 255.
  export type XColour = { R: number; G: number; B: number };
  export type XScreenSaver = XExtension & { Suspend(on: boolean): void };

  // The server handles the requests of a connection in the order in which they were sent. So a
  // window or pixmap can be used right after the call that creates it, without waiting for an
  // answer.
  export interface XClient extends EventEmitter {
    stream: Socket;
    atoms: Record<string, number>;
    atom_names: Record<number, string>;
    /**
     * Only picks a number on our side. The resource exists once a request such as `CreateWindow`
     * has used the ID.
     */
    AllocID(): number;
    /**
     * Destroy the resource first, because the server refuses to create something under an ID that
     * is still in use.
     */
    ReleaseID(id: number): void;
    terminate(): void;
    close(done?: Done): void;
    sync(): Promise<void>;
    flush(): Promise<void>;
    /**
     * TypeScript takes the first overload that fits, so the exact names must stay above the one
     * for `string`, which would hide their requests.
     */
    require(name: 'screen-saver', loaded: Reply<XScreenSaver>): void;
    require(name: 'shape', loaded: Reply<XShape>): void;
    require(name: 'randr', loaded: Reply<XRandr>): void;
    require(name: 'composite', loaded: Reply<XComposite>): void;
    require(name: string, loaded: Reply<XExtension>): void;

    QueryExtension(name: string, reply: Reply<{ present: number }>): void;
    /**
     * With `onlyIfExists`, a name that nobody has interned gives 0 rather than an error.
     */
    InternAtom(onlyIfExists: boolean, name: string, reply: Reply<number>): void;
    GetAtomName(atom: number, reply: Reply<string>): void;
    /**
     * If `depth` differs from the parent's, `values` needs a border pixel and a colormap made for
     * the same visual. Otherwise the server rejects the window with a match error.
     */
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      values: Record<string, number | boolean>,
    ): void;
    /**
     * An event mask given here replaces the one that this client had on the window, so include the
     * events that are still wanted.
     */
    ChangeWindowAttributes(id: number, values: Record<string, number | boolean>, done?: Done): void;
    GetWindowAttributes(id: number, reply: Reply<Record<string, number>>): void;
    DestroyWindow(id: number, done?: Done): void;
    MapWindow(id: number, done?: Done): void;
    UnmapWindow(id: number, done?: Done): void;
    RaiseWindow(id: number, done?: Done): void;
    ReparentWindow(id: number, parent: number, x: number, y: number, done?: Done): void;
    MoveResizeWindow(id: number, x: number, y: number, width: number, height: number, done?: Done): void;
    ConfigureWindow(id: number, values: Record<string, number>, done?: Done): void;
    GetGeometry(
      id: number,
      reply: Reply<{ xPos: number; yPos: number; width: number; height: number; depth: number }>,
    ): void;
    QueryTree(id: number, reply: Reply<{ root: number; parent: number; children: number[] }>): void;
    /**
     * Gives the place of a point of `from` as seen from `to`. For a window at (4, 24) in a frame
     * at (100, 50), without borders, its point (0, 0) becomes (104, 74) on the root.
     */
    TranslateCoordinates(
      from: number,
      to: number,
      x: number,
      y: number,
      reply: Reply<{ child: number; destX: number; destY: number }>,
    ): void;
    QueryPointer(
      id: number,
      reply: Reply<{ child: number; rootX: number; rootY: number; childX: number; childY: number; keyMask: number }>,
    ): void;
    ChangeProperty(
      mode: number,
      id: number,
      name: number,
      type: number,
      bits: number,
      data: Buffer | number[] | string,
      done?: Done,
    ): void;
    DeleteProperty(id: number, name: number, done?: Done): void;
    /**
     * `offset` and `length` count units of four bytes, whatever the format: a length of 1000 reads
     * at most 4000 bytes, and a property of 10,000 bytes then leaves `bytesAfter` at 6000.
     * `remove` only takes effect when nothing is left over.
     */
    GetProperty(
      remove: number,
      id: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      reply: Reply<XProperty>,
    ): void;
    SendEvent(to: number, propagate: number, mask: number, event: Buffer | Record<string, unknown>, done?: Done): void;
    /**
     * The message goes to `to` but names the window `about`, so the root can be told about another
     * window. It holds 20 bytes: five items of 32 bits, for example.
     */
    SendClientMessage(
      to: number,
      about: number,
      type: number,
      bits: number,
      data: number[],
      mask?: number,
      done?: Done,
    ): void;
    SetInputFocus(id: number, revertTo: number, done?: Done): void;
    GetInputFocus(reply: Reply<{ focus: number; revertTo: number }>): void;
    OpenFont(id: number, name: string): void;
    CreateGlyphCursor(
      id: number,
      font: number,
      maskFont: number,
      glyph: number,
      maskGlyph: number,
      colour: XColour,
      maskColour: XColour,
    ): void;
    GetImage(
      format: number,
      drawable: number,
      x: number,
      y: number,
      width: number,
      height: number,
      planes: number,
      reply: Reply<{ depth: number; visualId: number; data: Buffer }>,
    ): void;
    /**
     * A `time` older than the last change of owner is ignored without an error, so only
     * `GetSelectionOwner` shows whether it worked.
     */
    SetSelectionOwner(owner: number, selection: number, time: number, done?: Done): void;
    GetSelectionOwner(selection: number, reply: Reply<number>): void;
    /**
     * The modifiers must match exactly, and Caps Lock and Num Lock count as modifiers. To work
     * whatever their state, a chord needs four grabs.
     */
    GrabKey(
      id: number,
      ownerEvents: number,
      modifiers: number,
      keycode: number,
      pointerMode: number,
      keyboardMode: number,
      done?: Done,
    ): void;
    /**
     * Takes the keycode before the modifiers, the reverse of `GrabKey`. Both are numbers, so the
     * compiler doesn't notice a swap.
     */
    UngrabKey(id: number, keycode: number, modifiers: number, done?: Done): void;
    /**
     * A refused grab isn't an error: the reply is a status, and only 0 means that we have the
     * pointer.
     */
    GrabPointer(
      id: number,
      ownerEvents: number,
      mask: number,
      pointerMode: number,
      keyboardMode: number,
      confineTo: number,
      cursor: number,
      time: number,
      reply: Reply<number>,
    ): void;
    UngrabPointer(time: number): void;
    GrabKeyboard(
      id: number,
      ownerEvents: number,
      time: number,
      pointerMode: number,
      keyboardMode: number,
      reply: Reply<number>,
    ): void;
    UngrabKeyboard(time: number): void;
    GetKeyboardMapping(first: number, count: number, reply: Reply<number[][]>): void;
    GetModifierMapping(reply: Reply<number[][]>): void;
    CreatePixmap(id: number, drawable: number, depth: number, width: number, height: number): void;
    FreePixmap(id: number): void;
    CreateGC(id: number, drawable: number, values: Record<string, number>): void;
    FreeGC(id: number): void;
    PutImage(
      format: number,
      drawable: number,
      gc: number,
      width: number,
      height: number,
      x: number,
      y: number,
      leftPad: number,
      depth: number,
      data: Buffer,
    ): void;
    CreateColormap(id: number, window: number, visual: number, allocate: number): void;
    ClearArea(id: number, x: number, y: number, width: number, height: number, exposures: number): void;
  }

  // Combine masks with `|`. The keys are plain strings, so this type doesn't catch a misspelt
  // name.
  export const eventMask: Record<string, number>;
  export const keySyms: Record<string, { code: number; description?: string }>;
  // Returns the client at once, but the screens and keycodes only come with `display` in `ready`.
  export function createClient(
    options: { display?: string; shm?: false },
    ready: (error: Error | undefined, display: XDisplay) => void,
  ): XClient;
}
