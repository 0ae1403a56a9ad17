import { useEffect, useState } from 'react'
import { remember } from '../../kit/remember'
import { useWorkspaceStore } from '../../workspace-store'
import { OnboardingPopover } from './onboarding-popover'
import { ONBOARDING_STEPS, type OnboardingStep } from './steps'

const ONBOARDING_COMPLETED_KEY = 'velmora_onboarding_completed'
const OPEN_DELAY_MS = 500

/** The tour that introduces the workspace once per installation. */
export function OnboardingGuide({ enabled, onExpandLeftNav }: { enabled: boolean; onExpandLeftNav(): void }) {
  const [hasCompleted, setHasCompleted] = useState(
    () => localStorage.getItem(ONBOARDING_COMPLETED_KEY) === 'true',
  )
  const [stepIndex, setStepIndex] = useState<number>()
  const mayOpen = enabled && !hasCompleted && stepIndex === undefined

  useEffect(() => {
    if (!mayOpen) return
    const timer = setTimeout(setStepIndex, OPEN_DELAY_MS, 0)
    return () => clearTimeout(timer)
  }, [mayOpen])

  function complete() {
    setHasCompleted(true)
    remember(ONBOARDING_COMPLETED_KEY, 'true')
  }

  function goTo(index: number) {
    const step: OnboardingStep | undefined = ONBOARDING_STEPS[index]
    if (!step) return complete()
    if (step.requiresLeftNavOpen) onExpandLeftNav()
    if (step.prepareTab)
      useWorkspaceStore.setState({
        isRightPanelMaximized: false,
        isRightPanelOpen: true,
        activeTab: step.prepareTab,
      })
    setStepIndex(index)
  }

  if (hasCompleted || stepIndex === undefined) return null
  return <OnboardingPopover stepIndex={stepIndex} onGoTo={goTo} onSkip={complete} />
}
