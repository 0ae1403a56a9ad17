import type { Box, Picker } from './messages'

type PickerOf<Kind> = Extract<Picker, { kind: Kind }>

export const pickerStyle = `
  menu { position: absolute; box-sizing: border-box; max-height: 200px; margin: 0; padding: 4px 0; overflow: auto;
    border: 1px solid #8886; border-radius: 6px; background: Canvas; color: CanvasText; list-style: none;
    box-shadow: 0 4px 12px #0003; font: 14px/28px system-ui, sans-serif; cursor: default }
  menu:empty { display: none }
  li { padding: 0 10px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap }
  li:hover { background: #8883 }
`

/** Shows the option lists, calendars and suggestions of an embedded page with the window's own controls. */
export class Pickers {
  readonly #select = document.createElement('select')
  readonly #input = document.createElement('input')
  /** Not a native list, which would take the keys away from the field. */
  readonly #suggestions = document.createElement('menu')
  readonly elements = [this.#select, this.#input, this.#suggestions]

  constructor(onPick: (value: string) => void) {
    for (const control of [this.#select, this.#input])
      Object.assign(control, { tabIndex: -1, ariaHidden: 'true' })
    this.#select.addEventListener('change', () => onPick(String(this.#select.selectedIndex)))
    this.#input.addEventListener('change', () => onPick(this.#input.value))
    this.#suggestions.addEventListener('mousedown', event => {
      event.preventDefault()
      if (!(event.target instanceof HTMLLIElement)) return
      onPick(event.target.textContent)
      this.show(null)
    })
  }

  show(picker: Picker | null) {
    this.#suggestions.replaceChildren()
    if (picker?.kind === 'options') this.#showOptions(picker)
    else if (picker?.kind === 'suggestions') this.#showSuggestions(picker)
    else if (picker) showAt(Object.assign(this.#input, picker.attributes), picker.box)
  }

  #showOptions({ box, options, selected }: PickerOf<'options'>) {
    const select = this.#select
    select.replaceChildren()
    let group: HTMLOptGroupElement | undefined
    for (const { label, group: groupLabel, isDisabled } of options) {
      const option = Object.assign(new Option(label), { disabled: isDisabled })
      if (groupLabel === undefined) group = undefined
      else if (group?.label !== groupLabel) {
        group = Object.assign(document.createElement('optgroup'), { label: groupLabel })
        select.append(group)
      }
      ;(group ?? select).append(option)
    }
    select.selectedIndex = selected
    showAt(select, box)
  }

  #showSuggestions({ box, values }: PickerOf<'suggestions'>) {
    const menu = this.#suggestions
    menu.append(...values.map(textContent => Object.assign(document.createElement('li'), { textContent })))
    Object.assign(menu.style, { left: `${box.x}px`, top: `${box.y + box.height}px`, width: `${box.width}px` })
  }
}

function showAt(control: HTMLSelectElement | HTMLInputElement, { x, y, width, height }: Box) {
  Object.assign(control.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` })
  // The picker opens where the last layout put the control.
  control.getBoundingClientRect()
  control.showPicker()
}
