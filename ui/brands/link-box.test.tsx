// @vitest-environment jsdom
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'

const { LinkBox, useLinks } = await import('./link-box')

test('links are added by key or on leaving the field, once each, and can be taken back', () => {
  let links: ReturnType<typeof useLinks>
  function Form() {
    links = useLinks('links')
    return <LinkBox {...links} />
  }
  renderScreen(<Form />)
  const field = () => screen.getByRole<HTMLInputElement>('textbox')
  const type = (value: string) => fireEvent.change(field(), { target: { value } })
  const enter = (value: string, key: string) => {
    type(value)
    fireEvent.keyDown(field(), { key })
    return [links.links.map(link => link.replace('https://', '')).join(' '), field().value, links.error]
  }
  expect(enter('a.example', 'Enter')).toEqual(['a.example', '', undefined])
  expect(enter('b.example', ',')).toEqual(['a.example b.example', '', undefined])
  expect(enter('a.example', ' ')).toEqual(['a.example b.example', 'a.example', '该链接已在列表中'])
  expect(enter('错的', 'Enter')).toEqual([
    'a.example b.example',
    '错的',
    expect.stringContaining('请输入有效的网页链接'),
  ])
  expect(enter('c', 'Backspace')).toEqual(['a.example b.example', 'c', undefined])
  fireEvent.change(field(), { target: { value: '' } })
  fireEvent.keyDown(field(), { key: 'Backspace', repeat: true })
  expect(links!.links).toHaveLength(2)
  expect(enter('', 'Backspace')).toEqual(['a.example', '', undefined])

  type('c.example')
  field().focus()
  fireEvent.blur(field()) // The user switches to another window.
  expect(links!.links).toHaveLength(1)
  act(() => field().blur())
  expect(readScreen()).toEqual([
    '品牌网页与社交链接 a.example [移除链接 https://a.example] c.example [移除链接 https://c.example] [输入网页或社交链接]',
  ])
  fireEvent.click(screen.getByRole('button', { name: /a\.example/ }))
  expect(document.activeElement).toBe(field())
  type(' c.example ')
  expect(links!.complete()).toEqual(['https://c.example'])
  type('d.example')
  expect(links!.complete()).toEqual(['https://c.example', 'https://d.example'])

  const paste = (text: string) => {
    fireEvent.paste(field(), { clipboardData: { getData: () => text } })
    return [links.links.length, field().value, !!links.error]
  }
  expect(paste('d.example')).toEqual([1, 'd.example', false])
  expect(paste('c.example，错的\ne.example')).toEqual([2, 'd.example, 错的', true])
})
