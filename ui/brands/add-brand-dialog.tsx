import { Lightbulb } from 'lucide-react'
import { type FormEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { toast } from 'sonner'
import { LIMITS } from '../../common/limits'
import type { Brand } from '../../common/schemas/brands'
import { RestoredNotice, useKeptEdits } from '../kept-edits'
import { Button } from '../kit/button'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../kit/dialog'
import { Input } from '../kit/field'
import { useStableCallback } from '../kit/use-stable-callback'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { useWorkspaceStore } from '../workspace-store'
import { createBrand, createdNoticeId, type MaterialFile } from './create-brand'
import { LinkBox, useLinks } from './link-box'
import { LogoTile } from './logo-tile'
import { checkReadable, checkSizes, MaterialFiles } from './material-files'
import { PracticeBrandHint } from './practice-brand-hint'

const t = text('common')

const FORM_KEY = 'new_brand'
const EMPTY = { name: '', logo: undefined as string | undefined, files: [] as MaterialFile[] }

interface AddBrandDialogProps {
  open: boolean
  /** Called with false when the dialog closes itself. */
  onOpenChange: (open: boolean) => void
  /** Opens the new brand. If the dialog was closed in the meantime, this waits until the user asks for it. */
  onBrandCreated: (brand: Brand) => void
}

/** The dialog for creating a brand. Creating the brand and cancelling empty the form. */
export function AddBrandDialog(props: AddBrandDialogProps) {
  const [opening, setOpening] = useState({ open: props.open, number: 0 })
  if (opening.open !== props.open)
    setOpening({ open: props.open, number: opening.number + Number(props.open) })

  const latest = useRef(props)
  useLayoutEffect(() => {
    latest.current = props
  })
  function offerToOpen(brand: Brand) {
    const { currentBrand } = useWorkspaceStore.getState()
    if (currentBrand?.id === brand.id || brand.status === 'archived') return
    toast.success(`品牌「${brand.name}」已创建`, {
      id: createdNoticeId(brand.id),
      // The page may show another brand by then, so its current function is called.
      action: { label: '打开', onClick: () => latest.current.onBrandCreated(brand) },
      duration: Number.POSITIVE_INFINITY,
      // Without a workspace, this notice is the only way to the brand.
      dismissible: !!currentBrand,
      closeButton: !!currentBrand,
    })
  }
  return <BrandForm key={opening.number} {...props} offerToOpen={offerToOpen} />
}

function BrandForm({
  open,
  onOpenChange,
  onBrandCreated,
  offerToOpen,
}: AddBrandDialogProps & { offerToOpen: (brand: Brand) => void }) {
  useTrackScreen('add_brand', { isModal: true, active: open })
  const { values, edit, endEdits, ...kept } = useKeptEdits(FORM_KEY, EMPTY)
  const { name, logo, files } = values
  const changeFiles = useStableCallback((change: (files: MaterialFile[]) => MaterialFile[]) =>
    edit({ files: change(files) }),
  )
  const [creating, setCreating] = useState(false)
  const links = useLinks(`${FORM_KEY}.links`)
  const isOpen = useRef(open)
  // A form that makes way for a page would return and create the brand a second time.
  const stayClosed = useEffectEvent(() => creating && onOpenChange(false))
  useEffect(() => {
    isOpen.current = open
    if (!open) stayClosed()
    return () => {
      isOpen.current = false
    }
  }, [open])

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!name.trim() || creating) return
    const websites = links.complete()
    if (!websites || !checkReadable(files) || !checkSizes(files)) return
    setCreating(true)
    try {
      const brand = await createBrand({ name: name.trim(), logo, links: websites, files })
      endEdits()
      if (!isOpen.current) return offerToOpen(brand)
      onOpenChange(false)
      onBrandCreated(brand)
    } catch {
      // The error has already been shown. Keep the input for another attempt.
      setCreating(false)
    }
  }

  function cancel() {
    tracker.track('workspace_brand_create_cancel', {
      has_input_name: !!name.trim(),
      has_logo: !!logo,
      website_count: links.links.length,
      file_count: files.length,
    })
    endEdits()
    onOpenChange(false)
  }

  return (
    <Dialog open={open} onClose={cancel} isFilledIn={kept.isRestored}>
      <DialogHeader>
        <DialogTitle>{t('brand.add.title')}</DialogTitle>
        <DialogDescription>{t('brand.add.subtitle')}</DialogDescription>
        <DialogClose label={t('brand.add.closeAriaLabel')} />
      </DialogHeader>
      <form onSubmit={submit} className="contents">
        <DialogContent className="flex flex-col gap-5">
          <RestoredNotice {...kept} />
          <div className="flex gap-4">
            <LogoTile logo={logo} onChange={logo => edit({ logo })} />
            <div className="min-w-0 flex-1">
              <Input
                data-autofocus
                value={name}
                onChange={event => edit({ name: event.target.value })}
                maxLength={LIMITS.MAX_BRAND_NAME_LENGTH}
                placeholder={t('brand.add.name.placeholder')}
                aria-label={t('brand.add.name.placeholder')}
                className="h-10"
              />
              <p className="mt-1.5 flex justify-between gap-4 text-caption text-muted-foreground">
                <span>{t('brand.add.logo.hint')}</span>
                <span>
                  {name.length}/{LIMITS.MAX_BRAND_NAME_LENGTH}
                </span>
              </p>
            </div>
          </div>
          <PracticeBrandHint hasName={!!name} onChoose={name => edit({ name })} />
          <LinkBox {...links} />
          <MaterialFiles files={files} onChange={changeFiles} />
          <p className="flex items-center gap-1.5 text-caption text-muted-foreground">
            <Lightbulb aria-hidden className="size-3.5 shrink-0" />
            {t('brand.add.tips.title')}：{t('brand.add.tips.description')}
          </p>
        </DialogContent>
        <DialogFooter>
          <Button variant="outline" onClick={cancel}>
            {t('brand.add.cancel')}
          </Button>
          <Button type="submit" disabled={!name.trim()} busy={creating}>
            {creating ? t('brand.add.submitLoading') : t('brand.add.submit')}
          </Button>
        </DialogFooter>
      </form>
    </Dialog>
  )
}
