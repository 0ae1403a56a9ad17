// @vitest-environment jsdom
import { beforeAll, expect, test } from 'vitest'
import { pick, watchPickers } from './companion-pickers'
import { Pickers } from './element-pickers'

// jsdom opens no lists and calendars.
HTMLSelectElement.prototype.showPicker = HTMLInputElement.prototype.showPicker = () => {}

const pickers = new Pickers(pick)
const [list, input] = pickers.elements as [HTMLSelectElement, HTMLInputElement]
beforeAll(() => watchPickers(picker => pickers.show(picker)))

/** Shows a control in the page, presses it, and returns it with the events that it gets. */
function press(html: string) {
  document.body.innerHTML = html
  const control = document.body.firstElementChild as HTMLSelectElement | HTMLInputElement
  const events: string[] = []
  for (const type of ['input', 'change']) control.addEventListener(type, () => events.push(type))
  for (const type of ['mousedown', 'click'])
    control.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
  return { control, events }
}

test('a list of the page is shown with its groups and what can be chosen, and the page gets the choice', () => {
  const { control, events } = press(`<select>
    <option>北京<option disabled>天津
    <optgroup label=售罄 disabled><option>重庆</optgroup>
    <optgroup label=南方><option selected>上海<option>广州</optgroup>
    <option>其他
  </select>`)
  const shown = Array.from(list.options, ({ label, parentElement, disabled, selected }) =>
    [(parentElement as HTMLOptGroupElement).label, label, disabled && '×', selected && '✓']
      .filter(Boolean)
      .join(' '),
  )
  expect(shown).toEqual(['北京', '天津 ×', '售罄 重庆 ×', '南方 上海 ✓', '南方 广州', '其他'])

  for (const _ of [1, 2]) {
    list.selectedIndex = 4
    list.dispatchEvent(new Event('change'))
    expect([control.value, events]).toEqual(['广州', ['input', 'change']])
  }
})

test('a colour is chosen from the one that the page has', () => {
  const { control, events } = press('<input type=color value=#ff0000>')
  expect([input.type, input.value]).toEqual(['color', '#ff0000'])
  input.value = '#00ff00'
  input.dispatchEvent(new Event('change'))
  expect([control.value, events]).toEqual(['#00ff00', ['input', 'change']])
})
