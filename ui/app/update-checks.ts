import { desktopAPI, isDesktopMode } from '../bridge'
import { useUpdateStore } from './update-store'

/** The minimum time between update checks triggered by window focus. 0 disables them. */
const FOCUS_CHECK_COOLDOWN_MINUTES = 60

// The start-up check runs once per page load, however often the watcher is started.
let hasCheckedOnStartup = false
let lastCheckTimestamp = 0

/** Mirrors the updater's status, and checks for updates at start-up and when the window regains focus. */
export function watchUpdates(): (() => void) | undefined {
  if (!isDesktopMode()) return
  const { setStatus, syncStatus } = useUpdateStore.getState()
  let stopped = false

  console.log('[App] 正在订阅自动更新状态变更...')
  const unsubscribe = desktopAPI.updates.onStatusChanged(status => {
    console.log('[App] 收到自动更新状态变更推送:', status)
    setStatus(status)
  })
  const onFocus = () => checkForUpdates('聚焦')
  window.addEventListener('focus', onFocus)

  console.log('[App] 正在从主进程同步自动更新状态...')
  void syncStatus().then(() => {
    if (stopped) return console.log('[App] 组件已卸载，跳过启动检查')
    checkOnStartup()
  })

  return () => {
    console.log('[App] 正在取消订阅自动更新状态变更与聚焦监听')
    stopped = true
    unsubscribe()
    window.removeEventListener('focus', onFocus)
  }
}

function checkOnStartup() {
  const { status } = useUpdateStore.getState()
  console.log('[App] 自动更新状态同步完成，当前状态:', status)
  const isUnderWay = ['checking', 'downloading', 'downloaded'].includes(status)
  if (isUnderWay) console.log('[App] 存在未完成的更新流程，跳过启动更新检查')
  else if (hasCheckedOnStartup) console.log('[App] 启动更新检查已执行过，跳过')
  else checkForUpdates('启动')
  hasCheckedOnStartup = true
}

function checkForUpdates(reason: '启动' | '聚焦') {
  const { status } = useUpdateStore.getState()
  if (status === 'checking' || status === 'downloading')
    return console.log(`[App] 当前正在检查或下载更新，跳过${reason}检查`)
  if (status === 'downloaded') return console.log('[App] 更新已下载完成，跳过检查')
  if (reason === '聚焦') {
    if (FOCUS_CHECK_COOLDOWN_MINUTES <= 0) return console.log('[App] 聚焦检查已禁用（冷却时间 <= 0）')
    // After a correction of the clock, the last check may lie in the future.
    if (Math.abs(Date.now() - lastCheckTimestamp) < FOCUS_CHECK_COOLDOWN_MINUTES * 60_000) return
  }
  lastCheckTimestamp = Date.now()
  console.log(`[App] 执行${reason}更新检查...`)
  // Progress and outcome arrive as status events, so a failure of this call is not shown to the user.
  desktopAPI.updates
    .checkForUpdates()
    .then(reply => console.log(`[App] ${reason}更新检查完成，结果:`, reply))
    .catch(error => console.error(`[App] ${reason}更新检查失败:`, error))
}
