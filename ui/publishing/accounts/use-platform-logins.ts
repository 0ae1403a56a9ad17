import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import { toast } from 'sonner'
import type { PublishPlatformMeta } from '../../../common/platform-publish'
import { browserAPI } from '../../bridge'
import { text } from '../../texts'
import { checkLogin, type LoginState, loginKey, type PublishPlatformRow } from './use-platform-rows'

const t = text('workspace')

/** A login sets several cookies; one check after the last of them is enough. */
const RECHECK_DELAY_MS = 500

/** Opens login windows, checks a platform again when its cookies change, and closes its window after a login. */
export function usePlatformLogins(rows: PublishPlatformRow[]) {
  const queryClient = useQueryClient()
  const pendingWindows = useRef(new Map<string, number>())

  const recheck = useEffectEvent(async (code: string, isLatest: () => boolean) => {
    const row = rows.find(({ meta }) => meta.code === code)
    if (!row) return
    const login = await checkLogin(code)
    if (!isLatest()) return
    const isLoggedIn = login.authStatus === 'loggedIn'
    await queryClient.cancelQueries({ queryKey: loginKey(code) })
    queryClient.setQueryData<LoginState>(loginKey(code), isLoggedIn ? login : { authStatus: 'notLoggedIn' })

    const windowId = pendingWindows.current.get(code)
    if (!isLoggedIn || windowId === undefined) return
    pendingWindows.current.delete(code)
    toast.success(t('knowledge.editor.publishLoginSuccess', { platform: row.meta.name }))
    const { error } = await browserAPI.closeWindow({ windowId })
    if (error) console.error('[PublishDialog] Failed to close the login window:', error.message)
  })

  useEffect(() => {
    const timers = new Map<string, ReturnType<typeof setTimeout>>()
    const stopListening = browserAPI.onAuthChanged(({ platform }) => {
      clearTimeout(timers.get(platform))
      const timer = setTimeout(
        () => recheck(platform, () => timers.get(platform) === timer),
        RECHECK_DELAY_MS,
      )
      timers.set(platform, timer)
    })
    return () => {
      stopListening()
      for (const timer of timers.values()) clearTimeout(timer)
      timers.clear()
    }
  }, [])

  return {
    async openLogin(platform: PublishPlatformMeta) {
      const windowId = await openWindow(platform, '登录')
      if (windowId !== undefined) pendingWindows.current.set(platform.code, windowId)
    },
    openAccount: (platform: PublishPlatformMeta) => openWindow(platform, '已登录'),
    forgetWindows: () => pendingWindows.current.clear(),
  }
}

async function openWindow({ loginUrl, name }: PublishPlatformMeta, purpose: string) {
  const { data, error } = await browserAPI.openWindow({ url: loginUrl, title: `${name} - ${purpose}` })
  if (error) console.error('[PublishDialog] Failed to open a window:', error.message)
  return data?.windowId
}
