// @vitest-environment jsdom
import { cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { Cron } from 'croner'
import { afterEach, expect, test } from 'vitest'
import { AppError } from '../../common/app-error'
import type { CronTask } from '../../common/schemas/cron-tasks'
import { fakeMain } from '../testing-bridge'
import { renderScreen } from '../testing-screen'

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
  press('确认')
  await screen.findByText('暂无定时任务')

  cleanup()
  await show({ is_default: true })
  expect(screen.getByLabelText<HTMLButtonElement>('系统内置任务不可删除').disabled).toBe(true)
})

test('a yearly task is not shown as a monthly one', async () => {
  await show({ cron_expression: '0 3 1 1 *' })
  expect(screen.queryByText('0 3 1 1 *')).not.toBeNull()
})
