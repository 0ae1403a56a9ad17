import { CircleUserRound, LogOut } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { text } from '../texts'
import { accountName, maskPhone } from './account-name'
import { useAuth } from './auth-provider'

const t = text('common')

/** Shows the signed-in account and lets the user sign out. */
export function SignedInAccount({ className }: { className?: string }) {
  const { user, logout } = useAuth()
  const [leaving, setLeaving] = useState(false)
  const name = maskPhone(accountName(user))

  async function signOut() {
    setLeaving(true)
    // The user is signed out locally even if this call fails.
    await logout().catch(error => console.error('[Auth] The service could not end the sign-in:', error))
  }

  return (
    <div className={cn('@container', className)}>
      <div className="flex h-9 items-center gap-2 px-2.5">
        <CircleUserRound aria-hidden className="size-5 shrink-0 text-secondary-foreground" />
        <span title={name} className="min-w-0 flex-1 truncate text-body">
          {name}
        </span>
        <Button
          variant="ghost"
          size="sm"
          busy={leaving}
          onClick={signOut}
          title={t('signOut')}
          className="px-2"
        >
          <LogOut />
          <span className="@max-[14rem]:sr-only">{t('signOut')}</span>
        </Button>
      </div>
    </div>
  )
}
