/// <reference lib="es2026.typedarrays" />
/** What the runtime and its scripts in pages say to each other about web views. Lengths are CSS pixels. */

export interface Point {
  x: number
  y: number
}

export interface Box extends Point {
  width: number
  height: number
}

export interface ViewSize {
  width: number
  height: number
  /** Device pixels for a CSS pixel, where the window is. */
  ratio: number
  /** The size of the screen that shows the window. */
  screen: { width: number; height: number }
}

export interface KeyPress {
  type: 'down' | 'up'
  key: string
  code: string
  keyCode: number
  location: number
  modifiers: number
  isRepeat: boolean
  /** What the key types, if anything. */
  text?: string
}

export interface MouseAction {
  type: 'mouseMoved' | 'mousePressed' | 'mouseReleased'
  x: number
  y: number
  button: 'none' | 'left' | 'middle' | 'right'
  buttons: number
  clickCount: number
  modifiers: number
}

export interface WheelTurn {
  x: number
  y: number
  deltaX: number
  deltaY: number
  modifiers: number
}

export interface ClipboardContent {
  text?: string
  html?: string
  /** A PNG image in base64. */
  image?: string
}

/** What the user does in a view. */
export type UserAction =
  | { type: 'mouse'; action: MouseAction }
  | { type: 'wheel'; turn: WheelTurn }
  | { type: 'key'; press: KeyPress }
  /** Text that an input method is still composing. */
  | { type: 'compose'; text: string; caret: number }
  | { type: 'insert'; text: string }
  | { type: 'paste'; content: ClipboardContent; press: KeyPress }

/** A `<web-view>` element to the runtime. */
export type FromElement =
  | UserAction
  | { type: 'open'; url: string; size: ViewSize }
  | { type: 'close' }
  | { type: 'resize'; size: ViewSize }
  /** Whether anybody can see the element. */
  | { type: 'seen'; isSeen: boolean }
  | { type: 'focus'; hasFocus: boolean }
  | { type: 'pick'; value: string }
  | { type: 'load'; url: string }
  | { type: 'step'; step: 'goBack' | 'goForward' | 'reload' | 'stop' }

/** A picture of the page or of a part of it, and its place in the view. */
export interface Picture {
  box: Box
  kind: 'frame' | 'patch' | 'rest'
  /** The frame was taken before the last patch, which stays on top of it. */
  isBehindPatch?: boolean
}

export interface PageState {
  url: string
  title: string
  canGoBack: boolean
  canGoForward: boolean
}

/** A pop-up that belongs to the form control at `box`. */
export type Picker = { box: Box } & (
  | { kind: 'options'; options: { label: string; group?: string; isDisabled: boolean }[]; selected: number }
  | { kind: 'input'; attributes: Record<'type' | 'min' | 'max' | 'step' | 'value', string> }
  | { kind: 'suggestions'; values: string[] }
)

/** The runtime to a `<web-view>` element. */
export type ToElement =
  | { type: 'opened'; id: number }
  | { type: 'state'; state: PageState }
  | { type: 'event'; name: string; detail: unknown }
  | { type: 'cursor'; cursor: string }
  /** Where text is entered: an input method shows its suggestions there. */
  | { type: 'caret'; box: Box }
  | { type: 'copied'; content: ClipboardContent }
  | { type: 'picker'; picker: Picker | null }

/** Every element has a number of its own in its page. */
export type ElementMessage = { element: number; message: FromElement }
export type RuntimeMessage = { element: number; message: ToElement }

export const elementChannel = 'web-view'

/** Under this path and its number an element fetches the next picture of its view; a header describes it. */
export const picturePath = '/web-view-pictures/'
export const pictureHeader = 'Web-View-Picture'

/** Where text is being entered. */
export interface Field {
  /** The part of it that can be seen. */
  box: Box
  caret: Box
  /** The document itself can be scrolled, not just parts of it. */
  isOnScrollingPage: boolean
}

/** What the script beside a foreign page tells when it has changed. */
export interface PageReport {
  title?: string
  icons?: string[]
  cursor?: string
  /** Null when no field has the focus. */
  field?: Field | null
  /** Null closes the suggestions. */
  picker?: Picker | null
  /** Where a mouse button was pressed, in the document's own coordinates, and the document's size. */
  press?: Box
  /** An address that the document tried to go to, but that is not a web page. */
  refusedUrl?: string
  /** A script of the page changed cookies; what responses change shows in their headers. */
  hasNewCookies?: true
}
