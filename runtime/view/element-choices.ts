import type { ChoiceList } from './messages'

/** Opens the list of a page's `<select>` as one of the window's own, which everybody can see. */
export class ChoicePopup {
  readonly select = document.createElement('select')

  constructor(onChoice: (index: number) => void) {
    const { select } = this
    select.tabIndex = -1
    select.ariaHidden = 'true'
    select.addEventListener('change', () => onChoice(select.selectedIndex))
  }

  open({ box, options, selected }: ChoiceList) {
    const { select } = this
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
    Object.assign(select.style, {
      left: `${box.x}px`,
      top: `${box.y}px`,
      width: `${box.width}px`,
      height: `${box.height}px`,
    })
    select.showPicker()
  }
}
