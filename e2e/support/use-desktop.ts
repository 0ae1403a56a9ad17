import { afterAll, beforeAll } from 'vitest'
import { Desktop } from './desktop'

/** A desktop for the tests of one file; on it the built application, or another program. */
export function useDesktop(program?: string) {
  const desktop = new Desktop('', program)
  beforeAll(() => desktop.start())
  afterAll(() => desktop.stop())
  return desktop
}
