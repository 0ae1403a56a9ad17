import { setImmediate as nextTask } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { Session } from '../engine/protocol'
import type { KeyPress, MouseAction } from './messages'
import { PageInput } from './page-input'
import type { PageStream } from './page-stream'

/** Gives the user a page that handles each event only when the test says so. */
function openPage() {
  const events: string[] = []
  const unhandled: (() => void)[] = []
  const record = (event: string) => {
    events.push(event)
    return new Promise<void>(resolve => unhandled.push(resolve))
  }
  const describe = (method: string, event: any) => {
    if (event.type?.startsWith('mouse'))
      return `${event.type} ${event.x},${event.y} ${event.deltaY ?? `pressure ${event.force}`}`
    return `${method.replace('Input.', '')} ${JSON.stringify(event)}`
  }
  const session = { send: (method: string, event: object) => record(describe(method, event)) }
  const stream = { isInPart: false, whole: async () => {}, holdFrames() {}, showField: async () => {} }
  const input = new PageInput(
    session as unknown as Session,
    stream as unknown as PageStream,
    async ({ text }) => void events.push(`clipboard ${text}`),
  )
  return {
    input,
    mouse: (type: MouseAction['type'], x: number, y: number, buttons: number) =>
      input.act({
        type: 'mouse',
        action: { type, x, y, buttons, button: 'left', clickCount: 1, modifiers: 0 },
      }),
    async takeEvents() {
      await nextTask()
      return events.splice(0)
    },
    async handle() {
      for (const resolve of unhandled.splice(0)) resolve()
      await nextTask()
    },
  }
}

test('a drag that began in a frame stays in it, until the button is released', async () => {
  const { input, mouse, takeEvents, handle } = openPage()
  mouse('mousePressed', 150, 60, 1)
  await handle()
  input.confineDrag({ x: 100, y: 50, width: 200, height: 100 })
  mouse('mouseMoved', 500, 70, 1)
  await handle()
  mouse('mouseMoved', 120, 0, 1)
  await handle()
  mouse('mouseReleased', 500, 70, 0)
  await handle()
  mouse('mouseMoved', 500, 70, 0)
  expect(await takeEvents()).toEqual([
    'mousePressed 150,60 pressure 0.5',
    'mouseMoved 298,70 pressure 0.5',
    'mouseMoved 120,51 pressure 0.5',
    'mouseReleased 298,70 pressure 0',
    'mouseMoved 500,70 pressure 0',
  ])
})

test('a busy page gets the latest of many moves and the sum of the turns, both before the next click', async () => {
  const { input, mouse, takeEvents, handle } = openPage()
  for (const x of [1, 2, 3]) mouse('mouseMoved', x, 0, 0)
  for (const deltaY of [4, 5, 6])
    input.act({ type: 'wheel', turn: { x: 3, y: 0, deltaX: 0, deltaY, modifiers: 0 } })
  expect(await takeEvents()).toEqual(['mouseMoved 1,0 pressure 0', 'mouseWheel 3,0 4'])
  mouse('mousePressed', 3, 0, 1)
  expect(await takeEvents()).toEqual([
    'mouseMoved 3,0 pressure 0',
    'mouseWheel 3,0 11',
    'mousePressed 3,0 pressure 0.5',
  ])
  await handle()
  expect(await takeEvents()).toEqual([])
})

const commandKey = process.platform === 'darwin' ? 4 : 2
const shift = 8

test.each<[keys: string, Partial<KeyPress>, sent: object]>([
  ['a letter', { key: 'a', code: 'KeyA', text: 'a' }, { type: 'keyDown', text: 'a' }],
  ['a released letter', { type: 'up', key: 'a', code: 'KeyA', text: 'a' }, { type: 'keyUp' }],
  ['Escape', { key: 'Escape', code: 'Escape' }, { type: 'rawKeyDown' }],
  ['a held arrow', { key: 'ArrowUp', isRepeat: true }, { type: 'rawKeyDown', autoRepeat: true }],
  ['Enter of the number pad', { key: 'Enter', location: 3 }, { isKeypad: true, location: 0 }],
  ['the right Shift', { key: 'Shift', location: 2 }, { isKeypad: false, location: 2 }],
  ['Ctrl+Y', { code: 'KeyY', modifiers: commandKey }, { commands: ['redo'] }],
  ['Ctrl+Shift+Z', { code: 'KeyZ', modifiers: commandKey | shift }, { commands: ['redo'] }],
  ['Ctrl+Shift+V', { code: 'KeyV', modifiers: commandKey | shift }, { commands: ['pasteAndMatchStyle'] }],
  ['Ctrl+Shift+A', { code: 'KeyA', modifiers: commandKey | shift }, {}],
  ['Ctrl+Alt+A', { code: 'KeyA', modifiers: commandKey | 1 }, {}],
])('%s reaches the page with what it does there', async (_, press, sent) => {
  const { input, takeEvents } = openPage()
  const key = {
    type: 'down',
    key: '',
    code: '',
    keyCode: 7,
    location: 0,
    modifiers: 0,
    isRepeat: false,
  } as const
  input.act({ type: 'key', press: { ...key, ...press } })
  const [event] = await takeEvents()
  expect(JSON.parse(event.replace('dispatchKeyEvent ', ''))).toEqual({
    type: 'rawKeyDown',
    key: press.key ?? '',
    code: press.code ?? '',
    windowsVirtualKeyCode: 7,
    location: 0,
    isKeypad: false,
    modifiers: press.modifiers ?? 0,
    autoRepeat: false,
    ...sent,
  })
})

test('text, pasted content and dropped files reach the page in their order', async () => {
  const { input, takeEvents } = openPage()
  const press = { type: 'down', key: 'v', code: 'KeyV', keyCode: 86, location: 0, isRepeat: false } as const
  input.act({ type: 'compose', text: 'jing', caret: 4 })
  input.act({ type: 'insert', text: '' })
  input.act({ type: 'insert', text: '净' })
  input.act({ type: 'paste', content: { text: '水' }, press: { ...press, modifiers: commandKey } })
  input.act({ type: 'drag', drag: { type: 'dragOver', x: 1, y: 2, files: [] } })
  input.act({ type: 'drag', drag: { type: 'drop', x: 1, y: 2, files: ['/a.md'] } })
  expect(input.isInUse).toBe(true)
  expect(await takeEvents()).toEqual([
    'imeSetComposition {"text":"jing","selectionStart":4,"selectionEnd":4}',
    'imeSetComposition {"text":"","selectionStart":0,"selectionEnd":0}',
    'insertText {"text":"净"}',
    'clipboard 水',
    expect.stringMatching(/^dispatchKeyEvent .*"commands":\["paste"\]/),
    expect.stringMatching(/^dispatchDragEvent .*"type":"dragOver".*"files":\["\/"\]/),
    expect.stringMatching(/^dispatchDragEvent .*"type":"drop".*"files":\["\/a.md"\]/),
  ])
})
