// @vitest-environment jsdom
import { cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { Cron } from 'croner'
import { afterEach, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { type CronTask, cronTaskUpdateSchema } from '../../common/schemas/cron-tasks'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'

const { CronPanel } = await import('./cron-panel')

afterEach(cleanup)

async function show(fields: Partial<CronTask>) {
  const task = {
    id: 't',
    name: '早报',
    prompt: '写早报',
    cron_expression: '0 8 * * *',
    ...fields,
  } as CronTask
  fakeMain.handle({
    'powersave:getEnabled': () => ({ enabled: false }),
    'cron:list': () => [{ ...task }],
    'cron:update': ({ data }) => Object.assign(task, data),
    'cron:delete': () => {},
  })
  renderScreen(<CronPanel brandId={crypto.randomUUID()} onCreateTaskClick={() => {}} />)
  await screen.findByText('早报')
  return task
}

const press = (text: string) => fireEvent.click(screen.getByText(text, { selector: 'button' }))
const type = (field: Element, value: string) => fireEvent.change(field, { target: { value } })
const edit = () => fireEvent.click(screen.getByLabelText('编辑任务'))
const saveButton = () => screen.getByText<HTMLButtonElement>('保存')
async function save() {
  press('保存')
  await waitFor(() => expect(screen.queryByText('保存')).toBeNull())
}

test('a task and each part of its settings are shown', async () => {
  await show({
    task_type: 'prompt',
    description: '每天一份',
    timeout_minutes: 15,
    last_run_at: '2026-01-02T03:04:05',
    created_at: '2026-01-01T00:00:00',
  })
  expect(readScreen()).toEqual([
    '定时任务',
    '[新建]',
    '定时任务守护',
    '开启后，应用运行期间电脑将保持唤醒状态，确保定时任务按时启动，正在执行的任务也不会因系统休眠而中断',
    '[保持系统唤醒]',
    '提示词 早报 [每天 08:00] [暂停任务 checked] [编辑任务] [删除任务]',
  ])
  edit()
  expect(readScreen(screen.getByRole('dialog'))).toEqual([
    '早报',
    '[关闭]',
    '基本信息',
    '任务名称 [早报] 任务描述 [每天一份] 提示词 [写早报]',
    '执行周期',
    '[分钟] [小时] [每天 pressed] [每周] [每月] 执行时间 [小时 08] : [分钟 00]',
    '元信息',
    '超时时间（分钟） [5] [10] [15 pressed] [30] [60] 自定义 [15] 分钟 状态 [checked]',
    '上次执行 2026-01-02 03:04:05 创建时间 2026-01-01 00:00:00',
    '[取消] [保存]',
  ])
  const settings = ['分钟', '小时', '每周', '每月'].map(mode => {
    press(mode)
    return readScreen(screen.getByText('执行周期').parentElement!)
  })
  expect(settings).toEqual([
    [
      '执行周期',
      '[分钟 pressed] [小时] [每天] [每周] [每月] 间隔选择 [1 分钟] [2 分钟] [5 分钟 pressed] [10 分钟] [15 分钟] [20 分钟] [30 分钟] 自定义 [5] 分钟',
    ],
    [
      '执行周期',
      '[分钟] [小时 pressed] [每天] [每周] [每月] 间隔选择 [1 小时 pressed] [2 小时] [3 小时] [4 小时] [6 小时] [8 小时] [12 小时] 自定义 [1] 小时',
    ],
    [
      '执行周期',
      '[分钟] [小时] [每天] [每周 pressed] [每月] 选择星期 [一 pressed] [二] [三] [四] [五] [六] [日] 执行时间 [小时 09] : [分钟 00]',
    ],
    ['执行周期', '[分钟] [小时] [每天] [每周] [每月 pressed] 每月日期 [1] 日 执行时间 [小时 09] : [分钟 00]'],
  ])
})

test('a new task that never ran says so, and the panel tells that the computer is kept awake', async () => {
  await show({})
  fakeMain.handle({ 'powersave:setEnabled': ({ enabled }) => ({ enabled }) })
  fireEvent.click(screen.getByLabelText('保持系统唤醒'))
  await screen.findByText('守护中')
  fireEvent.click(screen.getByLabelText('保持系统唤醒'))
  await waitFor(() => expect(screen.queryByText('守护中')).toBeNull())
  expect(fakeMain.calls('powersave:setEnabled')).toEqual([{ enabled: true }, { enabled: false }])
  edit()
  expect(readScreen(screen.getByRole('dialog')).at(-2)).toMatch(/^上次执行 从未执行 /)
})

test('without tasks, and after a failed load, the panel offers the next step', async () => {
  const onCreateTaskClick = vi.fn()
  fakeMain.handle({
    'powersave:getEnabled': () => ({ enabled: false }),
    'cron:list': () => Promise.reject(new AppError('timeout', 'late')),
  })
  renderScreen(<CronPanel brandId={crypto.randomUUID()} onCreateTaskClick={onCreateTaskClick} />)
  expect(readScreen().slice(4)).toEqual(['[保持系统唤醒] …'])
  await screen.findByText('定时任务加载失败')
  expect(readScreen().slice(4)).toEqual(['[保持系统唤醒]', '定时任务加载失败', '操作超时', '[重新加载]'])
  fakeMain.handle({ 'cron:list': () => [] })
  press('重新加载')
  await screen.findByText('暂无定时任务')
  expect(readScreen().slice(4)).toEqual([
    '[保持系统唤醒]',
    '暂无定时任务',
    '创建任务来自动执行工作流',
    '[创建首个任务]',
  ])
  for (const button of ['新建', '创建首个任务']) press(button)
  expect(onCreateTaskClick).toHaveBeenCalledTimes(2)
})

test.each(['0 9 * * 7', '0 9 1,15 * *', '0 14 * * 1', '*/1 * * * *'])(
  'renaming a task leaves its schedule "%s" alone',
  async cron_expression => {
    await show({ cron_expression })
    edit()
    type(screen.getByLabelText('任务名称'), ' 晚报 ')
    await save()
    expect(fakeMain.calls('cron:update')).toEqual([{ id: 't', data: { name: '晚报' } }])
  },
)

test('the longest name and description that the fields take are accepted', async () => {
  await show({})
  edit()
  for (const label of ['任务名称', '任务描述']) {
    const field = screen.getByLabelText<HTMLInputElement>(label)
    type(field, '长'.repeat(field.maxLength))
  }
  await save()
  const [{ data }] = fakeMain.calls('cron:update')
  expect(Object.keys(cronTaskUpdateSchema.parse(data))).toEqual(['name', 'description'])
})

test.each([
  [['分钟', '15 分钟'], '每15分钟', [1, 0, 15]],
  [['小时', '6 小时'], '每6小时', [1, 6, 0]],
  [['每天'], '每天 09:00', [1, 9, 0]],
  [['每周'], '周一 09:00', [5, 9, 0]],
  [['每周', '一', '六', '日'], '周日、周六 09:00', [3, 9, 0]],
  [['每月'], '每月1日 09:00', [1, 9, 0]],
])('pressing %j gives "%s", and the task runs then', async (buttons, readable, nextRun) => {
  const task = await show({ cron_expression: '0 9 * * 1-5' })
  edit()
  buttons.forEach(press)
  await save()
  expect(screen.getByText(readable)).toBeTruthy()
  const next = new Cron(task.cron_expression).nextRun(new Date(2026, 0, 1, 0, 1))!
  expect([next.getDate(), next.getHours(), next.getMinutes()]).toEqual(nextRun)
})

test.each([
  ['分钟', '自定义', 60, '间隔必须在 1 到 60 分钟之间'],
  ['小时', '自定义', 24, '间隔必须在 1 到 24 小时之间'],
  ['每月', '每月日期', 31, '日期必须在 1 到 31 之间'],
])('the schedule "%s" takes numbers (%s) up to %i', async (mode, label, last, reason) => {
  await show({})
  edit()
  press(mode)
  const field = () => screen.getAllByLabelText(label)[0]
  for (const wrong of [0, last + 1]) {
    type(field(), `${wrong}`)
    expect([screen.getByRole('alert').textContent, saveButton().disabled]).toEqual([reason, true])
  }
  type(field(), `${last}`)
  expect([screen.queryByRole('alert'), saveButton().disabled]).toEqual([null, false])
  // The engine changes the number that has the focus.
  field().focus()
  fireEvent.wheel(field())
  expect(document.activeElement).not.toBe(field())
})

test('a weekly task needs a day', async () => {
  await show({ cron_expression: '0 9 * * 1' })
  edit()
  press('一')
  expect([screen.getByRole('alert').textContent, saveButton().disabled]).toEqual(['请至少选择一天', true])
})

test('an invalid schedule shows its error and cannot be saved', async () => {
  const task = await show({ cron_expression: '0 8 15 * *' })
  edit()
  type(screen.getByLabelText('每月日期'), '3')
  type(screen.getByLabelText('每月日期'), '32')
  expect(screen.getByRole('alert').textContent).toBe('日期必须在 1 到 31 之间')
  expect(saveButton().disabled).toBe(true)
  type(screen.getByLabelText('每月日期'), '31')
  await save()
  expect(task.cron_expression).toBe('00 08 31 * *')
})

test('the dialog refuses a blank prompt and a wrong timeout, and stays open when the save is refused', async () => {
  await show({})
  edit()
  const prompt = screen.getByLabelText<HTMLTextAreaElement>('提示词', { selector: 'textarea' })
  type(prompt, '  ')
  expect(saveButton().disabled).toBe(true)
  type(prompt, '新的提示词')
  type(screen.getByLabelText('自定义'), '721')
  expect(saveButton().disabled).toBe(true)
  press('60')

  fakeMain.handle({ 'cron:update': () => Promise.reject(new AppError('validation', 'refused')) })
  press('保存')
  await waitFor(() => expect(saveButton().disabled).toBe(false))
  expect(fakeMain.calls('cron:update')[0].data).toEqual({ prompt: '新的提示词', timeout_minutes: 60 })
  expect(prompt.isConnected).toBe(true)
})

test('a task is paused by its switch and deleted after a question, unless it is a default one', async () => {
  await show({})
  fireEvent.click(screen.getByLabelText('暂停任务'))
  await screen.findByLabelText('激活任务')
  fireEvent.click(screen.getByLabelText('删除任务'))
  expect(readScreen(screen.getByRole('dialog'))).toEqual([
    '删除定时任务',
    '确定要删除任务「早报」吗？',
    '[取消] [确认]',
  ])
  press('取消')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(fakeMain.calls('cron:delete')).toEqual([])
  fireEvent.click(screen.getByLabelText('删除任务'))
  press('确认')
  await screen.findByText('暂无定时任务')
  expect(fakeMain.calls('cron:delete')).toEqual([{ id: 't' }])
  const events = fakeMain.calls('tracking:track').filter(({ name }) => name.startsWith('workspace_cron'))
  expect(events).toMatchObject([
    {
      name: 'workspace_cron_update',
      properties: { task_id: 't', update_type: 'status', new_status: 'paused' },
    },
    { name: 'workspace_cron_delete', properties: { task_id: 't' } },
  ])

  cleanup()
  await show({ is_default: true })
  expect(screen.getByLabelText<HTMLButtonElement>('系统内置任务不可删除').disabled).toBe(true)
})

test('of the tasks that the agent has deleted, only the default ones are listed', async () => {
  await show({ is_default: true, status: 'deleted' })
  screen.getByLabelText('激活任务')
  cleanup()
  await expect(show({ status: 'deleted' })).rejects.toThrow('早报')
  screen.getByText('暂无定时任务')
})

test('a yearly task is not shown as a monthly one', async () => {
  await show({ cron_expression: '0 3 1 1 *' })
  expect(screen.queryByText('0 3 1 1 *')).not.toBeNull()
})
