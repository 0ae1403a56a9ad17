import { beforeEach, expect, test } from 'vitest'
import { AppError } from '../../common/app-error'
import { fakeMain } from '../testing-bridge'

const { LocalWorkspaceStore } = await import('./workspace-file')

let content: unknown
const readContent = () => structuredClone(content)
beforeEach(() => {
  content = {}
  fakeMain.handle({
    'workspace-store:read': readContent,
    'workspace-store:write': ({ data }) => {
      content = data
    },
  })
})
const file = () => new LocalWorkspaceStore('accounts/a1/workspace-store.json')

test('concurrent changes from different screens are all saved', async () => {
  await Promise.all([
    file().updateActiveThread('b1', 't1'),
    file().updateActiveThread('b2', 't2'),
    file().setLastActiveBrandId('b3'),
  ])
  expect(content).toMatchObject({
    workspaces: { b1: { brandId: 'b1', activeThreadId: 't1' }, b2: { activeThreadId: 't2' } },
    lastActiveBrandId: 'b3',
  })
  expect((await file().getWorkspace('b2'))?.lastOpenedAt).toMatch(/^\d{4}-\d\d-\d\dT.*Z$/)
})

test('a file that could not be read is not overwritten, and the next change still works', async () => {
  fakeMain.handle({
    'workspace-store:read': () => {
      throw new AppError('internal', 'EIO')
    },
  })
  await expect(file().setLastActiveBrandId('b1')).rejects.toThrow()
  expect(fakeMain.calls('workspace-store:write')).toEqual([])
  fakeMain.handle({ 'workspace-store:read': readContent })
  await file().setLastActiveBrandId('b2')
  expect(await file().getLastActiveBrandId()).toBe('b2')
})

test('content in an unknown format is treated as empty', async () => {
  content = { lastActiveBrandId: 'b1' }
  expect(await file().getLastActiveBrandId()).toBeUndefined()
})
