import { useEffect } from 'react'
import { errorMessage } from '../../common/error-message'
import { Switch } from '../kit/switch'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { usePreventSleepStore } from './prevent-sleep-store'

const t = text('common')

/** `source` names the place of the switch in the usage event. */
export function PreventSleepSwitch({ source }: { source?: string }) {
  const { enabled, loading, init, setEnabled } = usePreventSleepStore()
  useEffect(() => void init(), [init])

  async function toggle(enabled: boolean) {
    try {
      await setEnabled(enabled)
      tracker.track('settings_prevent_sleep_toggle', { source, status: 'success', enabled })
    } catch (error) {
      console.error('Failed to change the keep-awake setting:', error)
      const error_message = errorMessage(error)
      tracker.track('settings_prevent_sleep_toggle', { source, status: 'failure', enabled, error_message })
    }
  }

  return (
    <Switch
      aria-label={t('preventSystemSleep')}
      checked={enabled}
      disabled={loading}
      onCheckedChange={toggle}
    />
  )
}
