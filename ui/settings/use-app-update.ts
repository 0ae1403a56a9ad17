import { useState } from 'react'
import { toast } from 'sonner'
import { errorMessage } from '../../common/error-message'
import { useUpdateStore } from '../app/update-store'
import { desktopAPI, pageSettings } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'
import { text } from '../texts'
import { tracker } from '../usage/tracker'

const t = text('common')

/** Returns the updater's status with the two actions that the user can start. */
export function useAppUpdate() {
  const { status, percent = 0, error, version, isInstalling, syncStatus } = useUpdateStore()
  const [checking, setChecking] = useState(false)

  async function restartAndInstall() {
    tracker.track('settings_restart_install', { target_version: version ?? 'unknown' })
    useUpdateStore.setState({ isInstalling: true })
    const reply = await desktopAPI.updates.restartAndInstall()
    useUpdateStore.setState({ isInstalling: false })
    unwrapIpcResult(reply)
  }

  async function checkForUpdates() {
    if (status === 'downloading') return void toast.info(t('update.downloading'))
    if (status === 'downloaded') return restartAndInstall()
    if (checking || status === 'checking') return
    setChecking(true)
    const loadingToast = toast.loading(t('update.checking'))
    const track = (outcome: Record<string, unknown>) =>
      tracker.track('settings_check_update', { current_version: pageSettings.version, ...outcome })
    try {
      const { available, version } = unwrapIpcResult(await desktopAPI.updates.checkForUpdates())
      const message = available ? t('update.newVersion', { version }) : t('update.latestVersion')
      toast.success(message, { id: loadingToast })
      await syncStatus()
      track({ status: 'success', update_available: available, ...(available && { new_version: version }) })
    } catch (error) {
      toast.dismiss(loadingToast)
      track({ status: 'failure', update_available: false, error_message: errorMessage(error) })
    }
    setChecking(false)
  }

  return { status, percent, error, version, checking, isInstalling, checkForUpdates, restartAndInstall }
}
