import { expect, test } from 'vitest'
import { maskPhone } from './account-name'

test.each([
  ['13812345678', '138****5678'],
  ['user13812345678x', 'user138****5678x'],
  ['213812345678', '213****45678'],
  ['林晚舟', '林晚舟'],
  ['', '-'],
])('%s shows as %s', (name, shown) => {
  expect(maskPhone(name)).toBe(shown)
})
