import { click, isClickable, withAncestors } from './_clickable'
import { allElements, findAll } from './_components'

/** The labels of the button below an answer that has reached the platform's length limit. */
const labels = ['继续生成', '继续回答']

/** Clicks the button that continues the last answer, and returns whether there is one. */
export default function continueAnswer({ selector }: { selector: string }): boolean {
  const answer = findAll(selector).at(-1)?.getBoundingClientRect()
  if (!answer) return false
  for (const element of allElements()) {
    if (element.childElementCount || !labels.includes(element.textContent.trim())) continue
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    // An earlier conversation in the sidebar may have this title.
    const { left, width, top } = element.getBoundingClientRect()
    const middle = left + width / 2
    if (middle < answer.left || middle > answer.right || top < answer.top) continue
    const button = withAncestors(element).find(each => each.matches('button') || isClickable(each))
    if (button && click(button)) return true
  }
  return false
}
