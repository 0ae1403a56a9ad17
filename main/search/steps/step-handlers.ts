import type { StepType } from '../../../common/schemas/workflows'
import type { StepHandler } from '../workflows/run-state'
import { condition, store, transform } from './data-steps'
import { click, pressKey, type } from './element-steps'
import { navigate } from './navigate'
import { extract, resize, scroll, snapshot, takeover } from './page-steps'
import { wait } from './wait'

export const stepHandlers: Record<StepType, StepHandler> = {
  navigate,
  wait,
  snapshot,
  click,
  type,
  scroll,
  extract,
  takeover,
  transform,
  condition,
  store,
  press_key: pressKey,
  resize,
}
