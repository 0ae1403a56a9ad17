import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PAGE_ORIGIN } from '../runtime/types'
import { startTestService } from '../service/testing'
import { brandId, storeConfiguredBrand } from './support/configured-brand'
import { openWorkspace } from './support/open-workspace'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

const TABS = ['knowledge', 'insight', 'preference', 'emotion', 'brand-config', 'cron', 'browser']
const STEPS_PER_TAB = 18
const TEXTS = [
  '台灯',
  '12',
  '"引号" <b>&',
  '👨‍👩‍👧',
  '# 标题\n\n- 一',
  'https://example.com/',
  '长'.repeat(600),
]
const KEYS = ['Escape', 'Enter', 'Tab', 'ArrowDown', 'Backspace', 'Space'] as const

/** Returns the same sequence of numbers from 0 to 1 every time. */
function createRandom(seed: number) {
  let state = seed
  return () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}

/** Runs in the page. Returns the name and the centre of every control that a click would reach. */
function findControls() {
  const selector =
    'button, input, textarea, [contenteditable=true], [tabindex="0"], [role^=menuitem], [role=option]'
  return [...document.querySelectorAll<HTMLElement>(selector)].flatMap(control => {
    const { left, top, width, height } = control.getBoundingClientRect()
    const [x, y] = [left + width / 2, top + height / 2]
    const name =
      control.ariaLabel || control.textContent || control.getAttribute('placeholder') || control.localName
    // The list of brands is left out, because deleting the only brand would close the workspace.
    const isLeaving = /退出登录|重启应用|禾烛照明$/.test(name)
    const isInTab = !!control.closest('[role=tabpanel], [role=dialog], [role=menu], [role=listbox]')
    return !isLeaving && control.contains(document.elementFromPoint(x, y))
      ? [{ name: name.slice(0, 20), isInTab, x, y }]
      : []
  })
}

/** Runs in the page. Returns the texts that no user should ever read. */
function findRawTexts() {
  // biome-ignore lint/performance/useDomNodeTextContent: hidden texts do no harm
  const lines = document.body.innerText.split('\n')
  return lines.filter(line => /\b(undefined|NaN|Invalid Date)\b|\[object |应用遇到错误/.test(line))
}

test('nothing that an impatient user presses and types in the workspace breaks the page', async () => {
  await storeConfiguredBrand(desktop.userDataDir, 12)
  const materials = join(desktop.userDataDir, '.materials/brands', brandId, 'knowledge/materials')
  mkdirSync(materials, { recursive: true })
  for (const name of ['台灯.md', '价格.csv', '说明.txt']) writeFileSync(join(materials, name), '台灯,199\n')
  const { page } = await openWorkspace(desktop, await startTestService({ pageOrigins: [PAGE_ORIGIN] }))
  const problems: unknown[] = []
  for (const event of ['error', 'pageerror'] as const) page.on(event, error => problems.push(error))

  const random = createRandom(8)
  const pick = <Item>(items: readonly Item[]) => items[Math.floor(random() * items.length)]
  const presses = new Map<string, number>()
  const pressesOf = ({ name }: { name: string }) => presses.get(name) ?? 0
  const steps: string[] = []
  for (const tab of TABS) {
    await (await page.$('[aria-label=展开右侧栏]'))?.click()
    await (await page.waitForSelector(`[data-tab=${tab}]`))!.focus()
    await page.keyboard.press('Enter')
    for (let step = 0; step < STEPS_PER_TAB && !problems.length; step++) {
      const found = await page.evaluate(findControls)
      const inTab = found.filter(control => control.isInTab)
      const controls = inTab.length && random() < 0.75 ? inTab : found
      const fewest = Math.min(...controls.map(pressesOf))
      const control = pick(controls.filter(control => pressesOf(control) === fewest))
      if (!control) continue
      presses.set(control.name, fewest + 1)
      steps.push(control.name)
      await page.mouse.click(control.x, control.y, { count: pick([1, 1, 1, 2]) })
      if (random() < 0.3) await page.keyboard.sendCharacter(pick(TEXTS))
      if (random() < 0.3) await page.keyboard.press(pick(KEYS))
      problems.push(...(await page.evaluate(findRawTexts)))
    }
    expect(problems, `after ${steps.slice(-10).join(' → ')}`).toEqual([])
    // Escape leads out of everything but filled-in dialogs, and no layer stays behind that would take the clicks.
    await expect
      .poll(async () => {
        await page.keyboard.press('Escape')
        await page.$$eval('[data-dialog-close]', crosses => (crosses.at(-1) as HTMLElement)?.click())
        return page.$$eval('[role=dialog], [role=menu], .motion-backdrop', layers => layers.length)
      })
      .toBe(0)
  }
})
