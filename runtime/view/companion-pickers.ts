// The engine opens option lists and calendars as windows that nobody sees. This part of the companion script describes
// them instead, so that the user's window can show them.
import type { Box, Picker } from './messages'

type Control = HTMLSelectElement | HTMLInputElement

const typesWithPicker = ['date', 'datetime-local', 'month', 'week', 'time', 'color']
const pickerButtonWidth = 24
const maxSuggestions = 50

let control: Control | undefined

/** Applies what the user picked: an option's index for a `<select>`, otherwise the value. */
export function pick(value: string) {
  if (!control) return
  if (control instanceof HTMLInputElement) control.value = value
  else if (control.selectedIndex === Number(value)) return
  else control.selectedIndex = Number(value)
  for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }))
}

export function watchPickers(report: (picker: Picker | null) => void) {
  const open = (target: Control, picker: Picker) => {
    control = target
    report(picker)
  }
  const suggest = (event: Event) => {
    const input = targetOf(event)
    if (event.isTrusted && isEditable(input) && input.list && !typesWithPicker.includes(input.type))
      open(input, suggestionsOf(input))
  }

  const openList = (event: Event) => {
    const select = targetOf(event)
    if (!(select instanceof HTMLSelectElement) || select.multiple || select.size > 1) return
    if (event.defaultPrevented) return
    event.preventDefault()
    select.focus()
    open(select, optionsOf(select))
  }
  addEventListener('mousedown', event => event.button === 0 && openList(event))
  addEventListener('keydown', event => opensList(event) && openList(event))
  addEventListener('click', event => {
    const input = targetOf(event)
    if (event.defaultPrevented || !isEditable(input) || !isOnPickerButton(input, event)) return suggest(event)
    event.preventDefault()
    const { type, value, min, max, step } = input
    open(input, { kind: 'input', box: boxOf(input), attributes: { type, min, max, step, value } })
  })
  addEventListener('input', suggest, true)
  const close = () => control && report(null)
  for (const type of ['focusout', 'wheel']) addEventListener(type, close, { capture: true, passive: true })
  addEventListener('keydown', ({ key }) => ['Escape', 'Enter'].includes(key) && close(), true)
}

const opensList = ({ key, altKey }: KeyboardEvent) =>
  altKey ? ['ArrowDown', 'ArrowUp'].includes(key) : [' ', 'F4'].includes(key)

const targetOf = (event: Event) => event.composedPath()[0]

/** Disabled controls get no events of the mouse and the keyboard. */
const isEditable = (target: EventTarget): target is HTMLInputElement =>
  target instanceof HTMLInputElement && !target.readOnly

/** The rest of a date field is for typing. */
function isOnPickerButton(input: HTMLInputElement, { clientX }: MouseEvent) {
  if (!typesWithPicker.includes(input.type)) return false
  const end = input.getBoundingClientRect().right - Number.parseFloat(getComputedStyle(input).paddingRight)
  return input.type === 'color' || clientX >= end - pickerButtonWidth
}

function boxOf(element: Element): Box {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { x, y, width, height }
}

const optionsOf = (select: HTMLSelectElement): Picker => ({
  kind: 'options',
  box: boxOf(select),
  selected: select.selectedIndex,
  options: [...select.options].map(({ label, disabled, parentElement }) => ({
    label,
    group: parentElement instanceof HTMLOptGroupElement ? parentElement.label : undefined,
    isDisabled: disabled || (parentElement instanceof HTMLOptGroupElement && parentElement.disabled),
  })),
})

const suggestionsOf = (input: HTMLInputElement): Picker => ({
  kind: 'suggestions',
  box: boxOf(input),
  values: [...input.list!.options]
    .filter(({ value, label }) => `${value} ${label}`.toLowerCase().includes(input.value.toLowerCase()))
    .slice(0, maxSuggestions)
    .map(({ value }) => value),
})
