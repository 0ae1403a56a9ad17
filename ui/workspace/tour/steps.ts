import type { TabId } from '../tab-order'
import type { Placement } from './popover-position'

export interface OnboardingStep {
  i18nKey: string
  /** The `data-tour` value of the elements that the step points at. A step without one floats. */
  target?: string
  placement: Placement
  /** The step opens the right panel, not maximised, at this tab. */
  prepareTab?: TabId
  requiresLeftNavOpen?: boolean
}

export const ONBOARDING_STEPS = [
  { i18nKey: 'welcome', placement: 'floating' },
  { i18nKey: 'composer', target: 'composer', placement: 'top' },
  { i18nKey: 'knowledge', target: 'tab-knowledge', placement: 'left', prepareTab: 'knowledge' },
  { i18nKey: 'aiInsight', target: 'tab-insight', placement: 'left', prepareTab: 'insight' },
  { i18nKey: 'brandConfig', target: 'tab-brand-config', placement: 'left', prepareTab: 'brand-config' },
  { i18nKey: 'cron', target: 'tab-cron', placement: 'left', prepareTab: 'cron' },
  { i18nKey: 'opportunities', target: 'opportunities', placement: 'right', requiresLeftNavOpen: true },
  { i18nKey: 'getStarted', placement: 'floating' },
] as const satisfies OnboardingStep[]
