import { useMutation, useQueryClient } from '@tanstack/react-query'
import {
  CircleUserRound,
  ExternalLink,
  Monitor,
  Moon,
  Palette,
  Power,
  RefreshCw,
  ShieldCheck,
  Sparkles,
  Sun,
} from 'lucide-react'
import * as RadioGroup from 'radix-ui/radio-group'
import { toast } from 'sonner'
import { type Theme, useTheme } from '../app/theme'
import { browserAPI, webSiteUrl } from '../bridge'
import { Badge } from '../kit/badge'
import { Button } from '../kit/button'
import { Switch } from '../kit/switch'
import { unwrapIpcResult } from '../requests/ipc-result'
import { accountName, maskPhone } from '../sign-in/account-name'
import { useAuth } from '../sign-in/auth-provider'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { openInBrowser } from '../workspace/media-delivery-links'
import { useMediaDeliverySettingsStore } from './media-delivery-settings'
import { PreventSleepSwitch } from './prevent-sleep-switch'
import { SettingRow, SettingsGroup } from './section-parts'

const t = text('common')

export function GeneralSettingsSection() {
  const { user } = useAuth()
  useTrackScreen('settings_general', { isModal: true })
  return (
    <>
      <div className="flex items-center gap-3 border-b border-border py-3">
        <CircleUserRound aria-hidden className="size-7 shrink-0 text-secondary-foreground" />
        <div className="min-w-0 flex-1">
          <p className="text-caption text-muted-foreground">{t('account')}</p>
          <p className="truncate font-semibold">{maskPhone(accountName(user))}</p>
        </div>
        <Badge tone="success">
          <ShieldCheck />
          {t('active')}
        </Badge>
      </div>
      <SettingRow title={t('platformKeys')} description={t('platformKeysDesc')}>
        <Button variant="outline" size="sm" onClick={() => openInBrowser(webSiteUrl('/dashboard'))}>
          <ExternalLink />
          {t('managePlatformKeys')}
        </Button>
      </SettingRow>
      <SettingRow title={t('workflowSync')} description={t('workflowSyncDesc')}>
        <WorkflowSyncButton />
      </SettingRow>
      <SettingsGroup icon={Sparkles} title={t('mediaDeliveryTitle')}>
        <SettingRow title={t('autoSelectIndustryTitle')} description={t('autoSelectIndustryDesc')}>
          <AutoSelectIndustrySwitch />
        </SettingRow>
      </SettingsGroup>
      <SettingsGroup icon={Palette} title={t('appearance')}>
        <ThemeChoice />
      </SettingsGroup>
      <SettingsGroup icon={Power} title={t('system')}>
        <SettingRow title={t('preventSystemSleep')} description={t('preventSystemSleepDesc')}>
          <PreventSleepSwitch />
        </SettingRow>
      </SettingsGroup>
    </>
  )
}

function WorkflowSyncButton() {
  const showFailure = () => toast.error(t('workflowSyncFailed'))
  const client = useQueryClient()
  const { mutate, isPending } = useMutation({
    mutationFn: async () => unwrapIpcResult(await browserAPI.syncWorkflowsNow()),
    onSuccess: ({ error, synced, skipped }) =>
      error ? showFailure() : toast.success(t('workflowSyncSuccess', { synced, skipped })),
    onError: showFailure,
    // The brand configuration may be open behind the dialog, and the sync decides which platforms it offers.
    onSettled: () => void client.invalidateQueries({ queryKey: ['platform-tracking'] }),
  })
  return (
    <Button variant="outline" size="sm" busy={isPending} onClick={() => mutate()}>
      <RefreshCw />
      {t('workflowSync')}
    </Button>
  )
}

function AutoSelectIndustrySwitch() {
  const { autoSelectBrandIndustry, setAutoSelectBrandIndustry } = useMediaDeliverySettingsStore()
  return (
    <Switch
      aria-label={t('autoSelectIndustryTitle')}
      checked={autoSelectBrandIndustry}
      onCheckedChange={enabled => {
        setAutoSelectBrandIndustry(enabled)
        tracker.track('settings_auto_industry_toggle', { enabled })
      }}
    />
  )
}

const THEMES = [
  { value: 'light', icon: Sun, label: t('lightMode') },
  { value: 'dark', icon: Moon, label: t('darkMode') },
  { value: 'system', icon: Monitor, label: t('followSystem') },
]

function ThemeChoice() {
  const { theme, setTheme } = useTheme()
  return (
    <RadioGroup.Root
      aria-label={t('appearance')}
      value={theme}
      onValueChange={chosen => {
        tracker.track('settings_theme_change', { from_theme: theme, to_theme: chosen })
        setTheme(chosen as Theme)
      }}
      className="grid grid-cols-3 gap-2 py-3"
    >
      {THEMES.map(({ value, icon: Icon, label }) => (
        <RadioGroup.Item
          key={value}
          value={value}
          className="flex h-11 items-center justify-center gap-2 rounded-control border border-border transition-colors hover:bg-surface aria-checked:border-primary aria-checked:bg-primary-soft aria-checked:font-semibold aria-checked:text-primary"
        >
          <Icon aria-hidden className="size-4" />
          {label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
