// @vitest-environment jsdom
import { fireEvent, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { toast } from 'sonner'
import { expect, test, vi } from 'vitest'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'
import type { MaterialFile } from './create-brand'

const { desktopAPI } = await import('../bridge')
const { LogoTile } = await import('./logo-tile')
const { MaterialFiles } = await import('./material-files')

test('files add up over several choices, and one that is too large is refused with its whole choice', async () => {
  const refuse = vi.spyOn(toast, 'error').mockReturnValue('')
  let files: MaterialFile[] = []
  function Form() {
    const [chosen, setChosen] = useState(files)
    files = chosen
    return <MaterialFiles files={chosen} onChange={setChosen} />
  }
  renderScreen(<Form />)
  const choose = (...chosen: [name: string, size: number][]) => {
    const opened = chosen.map(([name, size]) => ({ path: `/${name}`, name, size }))
    fakeMain.handle({ 'dialog:openFiles': () => opened })
    fireEvent.click(screen.getByText('点击浏览或拖拽文件到此处上传'))
  }
  const names = () => files.map(({ name }) => name)
  choose(['a.md', 1], ['b.exe', 1])
  await waitFor(() => expect(names()).toEqual(['a.md']))
  expect(refuse).toHaveBeenCalledTimes(1)
  choose(['c.pdf', 1], ['d.pdf', 2 ** 40])
  await waitFor(() => expect(refuse).toHaveBeenCalledTimes(2))
  choose(['c.pdf', 2048])
  await waitFor(() => expect(names()).toEqual(['a.md', 'c.pdf']))

  desktopAPI.localfiles.getPathFromDrag = async file => `/${file.name}`
  const area = screen.getByText('点击浏览或拖拽文件到此处上传').closest('button')!
  fireEvent.drop(area, { dataTransfer: { files: [new File(['text'], 'dropped.md')] } })
  await waitFor(() => expect(files.at(-1)).toEqual({ path: '/dropped.md', name: 'dropped.md', size: 4 }))
  fireEvent.click(screen.getByRole('button', { name: /a\.md/ }))
  expect(readScreen(screen.getByRole('list'))).toEqual([
    'c.pdf 2KB [移除文件 c.pdf]',
    'dropped.md 4B [移除文件 dropped.md]',
  ])
})

test('a logo of more than 3 MB is refused with the limit, and a smaller one is read', async () => {
  const refuse = vi.spyOn(toast, 'error').mockClear().mockReturnValue('')
  HTMLImageElement.prototype.decode = () => Promise.resolve()
  const onChange = vi.fn()
  const { container } = renderScreen(<LogoTile onChange={onChange} />)
  const choose = (size: number) =>
    fireEvent.change(container.querySelector('input')!, {
      target: { files: [new File([new Uint8Array(size)], 'logo.png', { type: 'image/png' })] },
    })
  const opened = vi.spyOn(HTMLInputElement.prototype, 'click').mockReturnValue()
  fireEvent.click(container.querySelector('button')!)
  expect(opened).toHaveBeenCalledOnce()
  choose(3 * 1024 * 1024 + 1)
  expect(refuse.mock.calls).toEqual([['Logo 文件大小不能超过 3MB']])
  choose(1)
  await waitFor(() => expect(onChange.mock.calls).toEqual([['data:image/png;base64,AA==']]))
  HTMLImageElement.prototype.decode = () => Promise.reject(new Error('no picture'))
  choose(1)
  await waitFor(() => expect(refuse.mock.lastCall).toEqual(['无法显示这张图片，请换成 PNG 或 JPG 格式']))
  expect(onChange).toHaveBeenCalledOnce()
})
