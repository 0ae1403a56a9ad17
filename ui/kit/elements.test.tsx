// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react'
import { type ReactElement, useState } from 'react'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { readScreen } from '../testing-screen'
import { afterPress } from './after-press'
import { Button } from './button'
import { ConfirmDialog } from './confirm-dialog'
import { Dialog, DialogClose, DialogTitle } from './dialog'
import { Field, Input } from './field'
import { IconButton } from './icon-button'
import { Menu, MenuContent, MenuItem, MenuTrigger } from './menu'
import { MetricCard } from './metric-card'
import { Pagination } from './pagination'
import { Popover, PopoverContent, PopoverTrigger } from './popover'
import { Select } from './select'
import { TooltipProvider } from './tooltip'
import { useConfirm } from './use-confirm'
import { useCopy } from './use-copy'

afterEach(cleanup)
const show = (element: ReactElement) => render(<TooltipProvider>{element}</TooltipProvider>)
const button = (name: string) => screen.getByRole('button', { name }) as HTMLButtonElement

test('a button can render as another element, and does not fire while busy', () => {
  const onClick = vi.fn()
  show(
    <>
      <Button render={<a href="https://velmora.example">官网</a>} />
      <Button busy onClick={onClick}>
        保存中
      </Button>
    </>,
  )
  const link = screen.getByRole('link', { name: '官网' })
  expect([link.getAttribute('data-slot'), link.className.includes('bg-primary')]).toEqual(['button', true])
  fireEvent.click(button('保存中'))
  expect(onClick).not.toHaveBeenCalled()
  expect(button('保存中').getAttribute('aria-busy')).toBe('true')
})

test('a field associates its label and error with the control', () => {
  show(
    <Field label="超时时间" hint="以分钟计" error="不能为空">
      <Input />
    </Field>,
  )
  const input = screen.getByLabelText('超时时间')
  expect(input.getAttribute('aria-invalid')).toBe('true')
  expect(document.getElementById(input.getAttribute('aria-describedby')!)!.textContent).toBe('不能为空')
})

function Asking({ loading = false, onConfirm = () => {} }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        删除
      </button>
      <ConfirmDialog
        open={open}
        variant="destructive"
        title="删除问题"
        description="此操作无法撤销。"
        loading={loading}
        onConfirm={onConfirm}
        onCancel={() => setOpen(false)}
      />
    </>
  )
}

test.each([
  ['its first field', <input key="a" type="file" />, <textarea key="b" aria-label="目标" />],
  [
    'the element that asks for it',
    <input key="a" />,
    <button key="b" type="button" data-autofocus aria-label="目标" />,
  ],
  ['its first button', <button key="a" type="button" aria-label="目标" />],
  ['itself when it has only the cross', <DialogClose key="a" />],
])('a dialog gives the focus to %s', (_, ...content) => {
  show(
    <Dialog open onClose={() => {}} aria-label="目标">
      <DialogTitle>标题</DialogTitle>
      {content}
    </Dialog>,
  )
  expect(document.activeElement!.ariaLabel).toBe('目标')
})

test('a destructive confirmation focuses "cancel" first and restores the focus afterwards', async () => {
  show(<Asking />)
  button('删除').focus()
  fireEvent.click(button('删除'))
  expect(document.activeElement).toBe(button('取消'))
  expect(screen.getByRole('dialog', { name: '删除问题', description: '此操作无法撤销。' })).toBeTruthy()

  // Escape during IME composition cancels the composition and does not close the dialog.
  fireEvent.keyDown(document.activeElement!, { key: 'Escape', isComposing: true })
  expect(screen.queryByRole('dialog')).toBeTruthy()
  fireEvent.keyDown(document.activeElement!, { key: 'Escape' })
  await vi.waitFor(() => expect(document.activeElement).toBe(button('删除')), 10_000)
  expect(screen.queryByRole('dialog')).toBeNull()
})

test('a tooltip opens for focus from another control, but not when the focus returns from a dialog or the window', () => {
  show(
    <>
      <button type="button">前一个</button>
      <IconButton label="编辑" />
    </>,
  )
  const edit = screen.getByLabelText('编辑')
  fireEvent.focus(edit, { relatedTarget: null })
  expect(screen.queryByRole('tooltip')).toBeNull()
  fireEvent.focus(edit, { relatedTarget: button('前一个') })
  expect(screen.getByRole('tooltip').textContent).toBe('编辑')
})

test('a tooltip closes when the pointer leaves its button, so that it hides nothing that the pointer moves to', () => {
  show(<IconButton label="编辑" />)
  fireEvent.focus(button('编辑'), { relatedTarget: document.body })
  screen.getByRole('tooltip')
  fireEvent.pointerLeave(button('编辑'))
  expect(screen.queryByRole('tooltip')).toBeNull()
})

const settle = () => act(() => new Promise(resolve => setTimeout(resolve)))
async function clickBackdrop(detail = 1) {
  const backdrop = document.querySelector('.motion-backdrop')!
  for (const fire of [fireEvent.pointerDown, fireEvent.mouseDown, fireEvent.click])
    fire(backdrop, { detail, button: 0 })
  await settle()
}

test('a click on the backdrop closes a dialog, unless it ends the double click that opened it', async () => {
  show(<Asking />)
  fireEvent.click(button('删除'))
  await settle()
  await clickBackdrop(2)
  expect(screen.queryByRole('dialog')).toBeTruthy()
  await clickBackdrop()
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull(), 10_000)
})

test.each([
  ['entered', () => fireEvent.input(screen.getByRole('textbox'), { target: { value: '禾烛' } })],
  ['chosen in a dialog of the system', () => fireEvent.click(button('选择文件'))],
  ['dropped', () => fireEvent.drop(button('选择文件'))],
])(
  'neither the backdrop nor Escape closes a dialog with something %s, until it is opened again',
  async (_, add) => {
    const onClose = vi.fn()
    const pressEscape = () => fireEvent.keyDown(document.activeElement!, { key: 'Escape' })
    const dialog = (open: boolean) => (
      <Dialog open={open} onClose={onClose}>
        <DialogTitle>新建品牌</DialogTitle>
        <Input />
        <Button data-dialog-input>选择文件</Button>
      </Dialog>
    )
    const { rerender } = render(dialog(true))
    await settle()
    add()
    await clickBackdrop()
    pressEscape()
    expect(onClose).not.toHaveBeenCalled()
    for (const open of [false, true]) rerender(dialog(open))
    await settle()
    await clickBackdrop()
    pressEscape()
    expect(onClose).toHaveBeenCalledTimes(2)
  },
)

test('neither button can be pressed while the confirmed action runs', () => {
  const onConfirm = vi.fn()
  show(<Asking loading onConfirm={onConfirm} />)
  fireEvent.click(button('删除'))
  expect([button('取消').disabled, button('确认').disabled]).toEqual([true, true])
})

test('the page jumper accepts whole numbers in range and clears itself', () => {
  const onChange = vi.fn()
  show(<Pagination current={3} total={95} pageSize={10} showJumper onChange={onChange} />)
  const field = screen.getByLabelText('前往') as HTMLInputElement
  for (const typed of ['2.9', '0', '11', '3', '1', '10']) {
    fireEvent.change(field, { target: { value: typed } })
    act(() => field.form!.requestSubmit())
    expect(field.value).toBe('')
  }
  expect(onChange.mock.calls).toEqual([
    [2, 10],
    [1, 10],
    [10, 10],
  ])
  expect(screen.getByText('共 95 条')).toBeTruthy()
})

test('the page links lead to their pages, and the last page ends with the last item', () => {
  const onChange = vi.fn()
  const showTotal = (total: number, range: [number, number]) => `${range.join('-')} / ${total}`
  const list = (props: object) => (
    <Pagination current={2} total={25} pageSize={10} onChange={onChange} showTotal={showTotal} {...props} />
  )
  const { rerender } = render(list({}))
  expect(readScreen()).toEqual(['11-20 / 25 [上一页] [1] [2 current] [3] [下一页]'])
  for (const name of ['上一页', '下一页', '1', '2']) fireEvent.click(button(name))
  expect(onChange.mock.calls).toEqual([
    [1, 10],
    [3, 10],
    [1, 10],
  ])
  rerender(list({ current: 3, showTotal: false, showJumper: true }))
  expect(readScreen()).toEqual(['[上一页] [1] [2] [3 current] [下一页 disabled] 前往 [前往 3] / 3 页'])
  rerender(list({ disabled: true }))
  expect(screen.getAllByRole('button').every(link => link.matches(':disabled'))).toBe(true)
  rerender(list({ total: 0 }))
  expect(readScreen()).toEqual([])
})

test('a metric card can be chosen, and its question mark only explains the figure', () => {
  const onSelect = vi.fn()
  show(<MetricCard value="62%" label="提及率" explanation="提到品牌的回答占比" onSelect={onSelect} />)
  fireEvent.click(button('提到品牌的回答占比'))
  expect(onSelect).not.toHaveBeenCalled()
  fireEvent.click(button('提及率'))
  expect(onSelect).toHaveBeenCalledOnce()
})

test('typing a number in a list selects exactly that number', () => {
  const hours = Array.from({ length: 24 }, (_, hour) => String(hour).padStart(2, '0'))
  function Hours() {
    const [hour, setHour] = useState('09')
    const options = hours.map(value => ({ value, label: value }))
    return <Select aria-label="小时" options={options} value={hour} onValueChange={setHour} />
  }
  show(<Hours />)
  const list = screen.getByRole('combobox')
  const type = (keys: string) => {
    for (const key of keys) fireEvent.keyDown(list, { key })
    return list.textContent
  }
  expect([type('22'), type('00'), type('7'), type('15')]).toEqual(['22', '00', '07', '15'])
})

test('what floats over the page is not cut off by the area that opens it', () => {
  const trigger = <button type="button">打开</button>
  const { container } = show(
    <>
      <Popover open>
        <PopoverTrigger render={trigger} />
        <PopoverContent>说明</PopoverContent>
      </Popover>
      <Menu open modal={false}>
        <MenuTrigger render={trigger} />
        <MenuContent>
          <MenuItem>重命名</MenuItem>
        </MenuContent>
      </Menu>
    </>,
  )
  expect([readScreen(container), readScreen()]).toEqual([
    ['[打开 expanded] [打开 expanded]'],
    ['[打开 expanded] [打开 expanded] 说明', '[重命名]'],
  ])
})

test('a menu that closes returns the focus to where it was, and to its button if nothing had it', async () => {
  show(
    <>
      <Input aria-label="正文" />
      <Menu modal={false}>
        <MenuTrigger render={<Button>下载</Button>} />
        <MenuContent>
          <MenuItem>Word</MenuItem>
        </MenuContent>
      </Menu>
    </>,
  )
  const field = screen.getByLabelText('正文')
  for (const focused of [field, undefined]) {
    ;(document.activeElement as HTMLElement).blur()
    focused?.focus()
    fireEvent.pointerDown(button('下载'), { button: 0 })
    fireEvent.keyDown(screen.getByRole('menu'), { key: 'Escape' })
    await settle()
    expect(document.activeElement).toBe(focused ?? button('下载'))
  }
})

test('an action that waits for the end of a press runs once', () => {
  const action = vi.fn()
  const pressed = vi.spyOn(document, 'querySelector').mockReturnValue(document.body)
  afterPress(action)
  pressed.mockRestore()
  expect(action).not.toHaveBeenCalled()
  for (const _ of [1, 2]) for (const fire of [fireEvent.pointerUp, fireEvent.mouseUp]) fire(document.body)
  expect(action).toHaveBeenCalledOnce()
})

test('a question that loses its screen counts as refused', async () => {
  const { result, unmount } = renderHook(useConfirm)
  const ask = () => {
    let answer: Promise<boolean>
    act(() => void (answer = result.current.confirm({ title: '删除' })))
    expect(result.current.dialogProps).toMatchObject({ open: true, title: '删除' })
    return answer!
  }
  const answers = [ask()]
  act(() => result.current.dialogProps.onConfirm())
  expect(result.current.dialogProps).toMatchObject({ open: false, title: '删除' })
  answers.push(ask())
  act(() => result.current.dialogProps.onCancel())
  answers.push(ask())
  unmount()
  expect(await Promise.all(answers)).toEqual([true, false, false])
})

test('only a text that reached the clipboard counts as copied, for a moment', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const writeText = vi.fn(async () => {})
  vi.stubGlobal('navigator', { ...navigator, clipboard: { writeText } })
  const { result } = renderHook(useCopy)
  writeText.mockRejectedValueOnce(new Error('denied'))
  expect([await act(() => result.current.copy('灯')), result.current.copied]).toEqual([false, false])
  expect([await act(() => result.current.copy('灯')), result.current.copied]).toEqual([true, true])
  expect(writeText).toHaveBeenLastCalledWith('灯')
  act(() => vi.advanceTimersByTime(10_000))
  expect(result.current.copied).toBe(false)
  vi.unstubAllGlobals()
})
