/// <reference lib="es2026.typedarrays" />
/** The messages about web views between the runtime and its page scripts. Lengths are in CSS pixels. */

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
  /** The window's device pixel ratio. */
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

/** A step of dragging files from another program. Their paths are known only once they are dropped. */
export interface FileDrag extends Point {
  type: 'dragEnter' | 'dragOver' | 'dragCancel' | 'drop'
  files: string[]
}

export interface ClipboardContent {
  text?: string
  html?: string
  /** A PNG image in base64. */
  image?: string
}

/** User input in a view. */
export type UserAction =
  | { type: 'mouse'; action: MouseAction }
  | { type: 'wheel'; turn: WheelTurn }
  | { type: 'drag'; drag: FileDrag }
  | { type: 'key'; press: KeyPress }
  /** Text that an input method is still composing. */
  | { type: 'compose'; text: string; caret: number }
  | { type: 'insert'; text: string }
  | { type: 'paste'; content: ClipboardContent; press: KeyPress }

/** Messages from a `<web-view>` element to the runtime. */
export type FromElement =
  | UserAction
  | { type: 'open'; url: string; size: ViewSize }
  | { type: 'close' }
  | { type: 'resize'; size: ViewSize }
  /** Whether the element is visible to the user. */
  | { type: 'seen'; isSeen: boolean }
  | { type: 'focus'; hasFocus: boolean }
  | { type: 'pick'; value: string }
  | { type: 'load'; url: string }
  | { type: 'step'; step: 'goBack' | 'goForward' | 'reload' | 'stop' }

/** Describes a picture: a frame of the stream, a patch of the focused field, or a lossless screenshot at rest. */
export interface Picture {
  box: Box
  kind: 'frame' | 'patch' | 'rest'
  /** The frame is older than the last patch, which must be drawn over it again. */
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

/** Messages from the runtime to a `<web-view>` element. */
export type ToElement =
  | { type: 'opened'; id: number }
  | { type: 'state'; state: PageState }
  | { type: 'event'; name: string; detail: unknown }
  | { type: 'cursor'; cursor: string }
  /** The caret's position, where an input method shows its candidates. */
  | { type: 'caret'; box: Box }
  | { type: 'copied'; content: ClipboardContent }
  | { type: 'picker'; picker: Picker | null }

/** `element` identifies the element within its page. */
export type ElementMessage = { element: number; message: FromElement }
export type RuntimeMessage = { element: number; message: ToElement }

export const elementChannel = 'web-view'

/** An element fetches its next picture from this path followed by its number. The header describes the picture. */
export const picturePath = '/web-view-pictures/'
export const pictureHeader = 'Web-View-Picture'

/** The focused input field. */
export interface Field {
  /** The visible part of the field. */
  box: Box
  caret: Box
  /** The document itself can be scrolled, not just parts of it. */
  isOnScrollingPage: boolean
}

export const longestDialogText = 300

/** A dialog of the page that was answered with "cancel" instead of being shown. */
export interface RefusedDialog {
  kind: 'alert' | 'confirm' | 'prompt'
  text: string
}

/**
 * Returns the dialog that the user is told of. That is the later one, but a message does not replace a question, which
 * was answered for the user.
 */
export const dialogToTell = <Dialog extends { kind: string; text: string }>(
  last: Dialog | undefined,
  next: Dialog,
) => (last?.text && last.kind !== 'alert' && next.kind === 'alert' ? last : next)

/** The changes that the companion script reports about its document. */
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
  refusedDialog?: RefusedDialog
  /** A script changed cookies. Changes by responses are detected from their headers. */
  hasNewCookies?: true
}
