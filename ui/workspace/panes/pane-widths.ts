import { remember } from '../../kit/remember'

/** All values are in pixels. */
const LAYOUT = {
  HANDLE_WIDTH: 8,
  GAP: 2,
  /** Both sides together. */
  CONTAINER_PADDING_X: 12,
  MIN_LEFT: 180,
  MAX_LEFT: 320,
  MIN_MIDDLE: 400,
  MIN_RIGHT: 500,
  /** In a window narrower than its usual minimum. */
  NARROW_MIDDLE: 300,
  NARROW_RIGHT: 440,
  /** Dragging the left navigation below this width closes it. */
  COLLAPSE_THRESHOLD: 140,
} as const

const { MIN_LEFT, MAX_LEFT, MIN_MIDDLE, MIN_RIGHT } = LAYOUT

export interface PaneWidths {
  left: number
  right: number
}

const clamp = (value: number, min: number, max: number) => Math.max(min, Math.min(value, max))

const getContentBoxWidth = (containerWidth: number) =>
  Math.max(0, containerWidth - LAYOUT.CONTAINER_PADDING_X)

/** Returns the width that the dividers and their gaps take. */
const fixedWidth = (isLeftOpen: boolean) => (isLeftOpen ? 2 : 1) * (LAYOUT.HANDLE_WIDTH + 2 * LAYOUT.GAP)

/** Returns the width that the two side panes can share while the chat keeps its minimum. */
const roomForSides = (containerWidth: number, isLeftOpen: boolean) =>
  getContentBoxWidth(containerWidth) - fixedWidth(isLeftOpen) - MIN_MIDDLE

export const getMaxRightWidth = (containerWidth: number, isLeftOpen: boolean) =>
  Math.max(MIN_RIGHT, roomForSides(containerWidth, isLeftOpen) - (isLeftOpen ? MAX_LEFT : 0))

/** False in a window that the system has made narrower than its minimum, as tiling does. */
export const hasRoomForAll = (containerWidth: number, isLeftOpen: boolean) =>
  getContentBoxWidth(containerWidth) - fixedWidth(isLeftOpen) >=
  (isLeftOpen ? MIN_LEFT : 0) + LAYOUT.NARROW_MIDDLE + LAYOUT.NARROW_RIGHT

export const limitWidths = ({ left, right }: PaneWidths, containerWidth: number, isLeftOpen: boolean) => ({
  left: clamp(left, MIN_LEFT, MAX_LEFT),
  right: clamp(right, MIN_RIGHT, getMaxRightWidth(containerWidth, isLeftOpen)),
})

/** Widening the left navigation takes space from the right panel first and stops at that panel's minimum. */
export function calculateLeftDrag(containerWidth: number, start: PaneWidths, offset: number) {
  const asked = start.left + offset
  if (asked < LAYOUT.COLLAPSE_THRESHOLD) return { ...start, shouldCollapse: true }
  const room = roomForSides(containerWidth, true)
  const left = clamp(asked, MIN_LEFT, MAX_LEFT)
  const right = clamp(start.right, MIN_RIGHT, room - left)
  return { left: clamp(left, MIN_LEFT, room - right), right, shouldCollapse: false }
}

/** Widening the right panel takes space from the left navigation first and stops at that pane's minimum. */
export function calculateRightDrag(
  containerWidth: number,
  isLeftOpen: boolean,
  start: PaneWidths,
  offset: number,
): PaneWidths {
  const room = roomForSides(containerWidth, isLeftOpen)
  const asked = Math.max(MIN_RIGHT, start.right - offset)
  if (!isLeftOpen) return { left: start.left, right: clamp(asked, MIN_RIGHT, room) }
  const left = clamp(start.left, MIN_LEFT, room - asked)
  return { left, right: clamp(asked, MIN_RIGHT, room - left) }
}

const STORAGE_KEYS = { left: 'velmora_left_panel_width', right: 'velmora_right_panel_width' }

function storedWidth(key: string, fallback: number) {
  const width = Number.parseInt(localStorage.getItem(key) ?? '', 10)
  return Number.isNaN(width) ? fallback : width
}

export const loadWidths = (): PaneWidths => ({
  left: storedWidth(STORAGE_KEYS.left, 300),
  right: storedWidth(STORAGE_KEYS.right, 500),
})

export function saveWidths({ left, right }: PaneWidths) {
  remember(STORAGE_KEYS.left, String(left))
  remember(STORAGE_KEYS.right, String(right))
}
