import { Info, LogOut, Settings } from 'lucide-react'
import { useState } from 'react'
import { cn } from '../kit/cn'
import { Dialog, DialogClose, DialogContent, DialogHeader, DialogTitle } from '../kit/dialog'
import { useAuth } from '../sign-in/auth-provider'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { AboutSection } from './about-section'
import { GeneralSettingsSection } from './general-section'

const t = text('common')

const MENU_ITEMS = {
  general: { icon: Settings, label: t('generalSettings'), Section: GeneralSettingsSection },
  about: { icon: Info, label: t('about'), Section: AboutSection },
}

export type SettingsSection = keyof typeof MENU_ITEMS

const itemStyles =
  'flex h-9 items-center gap-2 rounded-control border border-transparent px-2.5 [&_svg]:size-4'

/** The settings. The dialog is open for as long as it is mounted. */
export function SettingsDialog({ initialMenu, onClose }: { initialMenu: SettingsSection; onClose(): void }) {
  const { logout } = useAuth()
  const [activeMenu, setActiveMenu] = useState(initialMenu)
  const [openedAt] = useState(Date.now)
  const { label, Section } = MENU_ITEMS[activeMenu]

  function close() {
    tracker.track('settings_close', { duration_ms: Date.now() - openedAt, last_tab: activeMenu })
    onClose()
  }

  function choose(menu: SettingsSection) {
    if (menu === activeMenu) return
    tracker.track('settings_tab_switch', { from_tab: activeMenu, to_tab: menu })
    setActiveMenu(menu)
  }

  async function signOut(source: 'sidebar' | 'mobile') {
    tracker.track('settings_logout', { source })
    // The route guard shows the login page once the user is gone, even if the service could not be told.
    await logout().catch(error => console.error('[Auth] The service could not end the sign-in:', error))
    close()
  }

  const signOutButton = (source: 'sidebar' | 'mobile', className: string) => (
    <button
      type="button"
      onClick={() => signOut(source)}
      className={cn(itemStyles, 'text-destructive hover:bg-destructive-soft', className)}
    >
      <LogOut aria-hidden />
      {t('signOut')}
    </button>
  )

  return (
    <Dialog open onClose={close} className="h-168 max-w-200 sm:flex-row">
      <nav
        aria-label={t('settings')}
        className="flex shrink-0 gap-0.5 border-border bg-surface px-2.5 pt-4 pb-3 sm:w-48 sm:flex-col sm:border-r"
      >
        {Object.entries(MENU_ITEMS).map(([menu, { icon: Icon, label }]) => (
          <button
            key={menu}
            type="button"
            aria-current={menu === activeMenu ? 'page' : undefined}
            data-autofocus={menu === activeMenu || undefined}
            onClick={() => choose(menu as SettingsSection)}
            className={cn(
              itemStyles,
              menu === activeMenu
                ? 'border-border bg-card font-semibold [&_svg]:text-primary'
                : 'text-secondary-foreground hover:bg-elevated',
            )}
          >
            <Icon aria-hidden />
            {label}
          </button>
        ))}
        {signOutButton('sidebar', 'mt-auto max-sm:hidden')}
      </nav>
      <div className="flex min-h-0 min-w-0 flex-1 flex-col">
        <DialogHeader className="mx-8 border-b border-border px-0 pt-6 pb-4">
          <DialogTitle>{label}</DialogTitle>
          <DialogClose className="top-5 -right-2 rounded-full" />
        </DialogHeader>
        <DialogContent key={activeMenu} className="animate-[fade-in_180ms] px-8 pt-0 pb-4">
          <Section />
          {signOutButton('mobile', 'mt-4 w-full justify-center sm:hidden')}
        </DialogContent>
      </div>
    </Dialog>
  )
}
