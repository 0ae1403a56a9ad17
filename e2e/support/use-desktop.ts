import { afterAll, beforeAll } from 'vitest'
import { Desktop } from './desktop'

/** Provides a desktop for one test file. It runs the built application, or the given program. */
export function useDesktop(program?: string) {
  const desktop = new Desktop('', program)
  beforeAll(() => desktop.start())
  afterAll(() => desktop.stop())
  return desktop
}
