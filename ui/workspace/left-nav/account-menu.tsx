import {
  ArrowUp,
  CircleUserRound,
  Download,
  ExternalLink,
  Info,
  LogOut,
  Megaphone,
  Moon,
  Palette,
  Settings,
  Sun,
} from 'lucide-react'
import { useTheme } from '../../app/theme'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '../../kit/menu'
import { Spinner } from '../../kit/spinner'
import type { SettingsSection } from '../../settings/settings-dialog'
import { useAppUpdate } from '../../settings/use-app-update'
import { accountName, maskPhone } from '../../sign-in/account-name'
import { useAuth } from '../../sign-in/auth-provider'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { openMediaDeliveryOrders } from '../media-delivery-links'
import { rowStyles } from './row'

const t = text('common')

const tracked = (menu: string, action: () => unknown) => () => {
  tracker.track('workspace_settings_menu_click', { menu })
  action()
}

const keepingMenuOpen = (action: () => unknown) => (event: Event) => {
  event.preventDefault()
  action()
}

/** The signed-in account at the foot of the navigation, with its menu and the marks of a waiting update. */
export function AccountMenu({
  disabled,
  onSettingsClick,
  maySignOut,
}: {
  disabled: boolean
  onSettingsClick(section: SettingsSection): void
  /** Asks the user first if signing out would end a run. */
  maySignOut(): Promise<boolean>
}) {
  const { user, logout } = useAuth()
  const update = useAppUpdate()
  const name = accountName(user)
  const hasUpdateMark = update.status === 'downloading' || update.status === 'downloaded'
  async function signOut() {
    if (!(await maySignOut())) return
    await logout().catch(error => console.error('[Auth] The service could not end the sign-in:', error))
  }

  return (
    <div className="relative mt-1 flex shrink-0 items-center">
      <Menu>
        <MenuTrigger
          render={
            <button
              type="button"
              disabled={disabled}
              className={cn(rowStyles, 'h-10 text-body text-foreground', hasUpdateMark && 'pr-18')}
            >
              <CircleUserRound aria-hidden className="size-5! text-secondary-foreground" />
              <span className={cn('truncate', hasUpdateMark && '@max-[200px]:sr-only')}>
                {maskPhone(name)}
              </span>
            </button>
          }
        />
        <MenuContent side="top" aria-label={t('settingsMenu')} aria-labelledby={undefined} className="w-56">
          <p title={name} className="flex h-9 items-center gap-2 px-2.5 text-body-sm font-semibold">
            <CircleUserRound aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
            <span className="truncate">{maskPhone(name)}</span>
          </p>
          <MenuSeparator />
          <MenuItem onSelect={tracked('media_delivery_orders', openMediaDeliveryOrders)}>
            <Megaphone />
            {t('mediaDeliveryOrders')}
            <ExternalLink className="ml-auto" />
          </MenuItem>
          <MenuItem onSelect={tracked('general', () => onSettingsClick('general'))}>
            <Settings />
            {t('generalSettings')}
          </MenuItem>
          <MenuItem onSelect={tracked('about', () => onSettingsClick('about'))}>
            <Info />
            {t('about')}
          </MenuItem>
          <UpdateItem {...update} />
          <MenuSeparator />
          <ThemeToggle />
          <MenuSeparator />
          <MenuItem destructive onSelect={tracked('logout', signOut)}>
            <LogOut />
            {t('signOut')}
          </MenuItem>
        </MenuContent>
      </Menu>
      {update.status === 'downloading' && (
        <span
          role="img"
          aria-label={t('update.downloadingProgress')}
          title={t('update.downloadingProgress')}
          className="absolute right-2.5"
        >
          <Download className="size-4 animate-pulse text-primary" />
        </span>
      )}
      {update.status === 'downloaded' && (
        <Button
          size="xs"
          busy={update.isInstalling}
          className="absolute right-2 animate-[pulse_2s_ease-in-out_3]"
          onClick={update.restartAndInstall}
        >
          <ArrowUp />
          更新
        </Button>
      )}
    </div>
  )
}

function UpdateItem({
  status,
  percent,
  checking,
  isInstalling,
  checkForUpdates,
}: ReturnType<typeof useAppUpdate>) {
  const isBusy = status === 'downloading' || checking || isInstalling
  const labels: Partial<Record<typeof status, string>> = {
    downloading: t('update.downloadingInline', { percent }),
    downloaded: t('update.restartAndInstall'),
  }
  return (
    <MenuItem
      disabled={isBusy}
      // With an update downloaded, this installs it.
      onSelect={keepingMenuOpen(checkForUpdates)}
      className={cn(
        status === 'downloaded' && 'animate-pulse bg-success-soft text-success [&_svg]:text-success',
      )}
    >
      {isBusy ? <Spinner /> : <ArrowUp />}
      {labels[status] ?? t(checking ? 'update.checkingInline' : 'update.checkForUpdates')}
    </MenuItem>
  )
}

/** The whole row is the toggle, because the keyboard cannot reach a button inside a menu. */
function ThemeToggle() {
  const { resolvedTheme, toggleTheme } = useTheme()
  const Icon = resolvedTheme === 'dark' ? Sun : Moon
  return (
    <MenuItem onSelect={keepingMenuOpen(toggleTheme)}>
      <Palette />
      {t('theme')}
      <Icon role="img" aria-label="切换主题" className="ml-auto" />
    </MenuItem>
  )
}
