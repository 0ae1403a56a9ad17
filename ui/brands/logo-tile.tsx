import { ImagePlus } from 'lucide-react'
import { type DragEvent, useRef } from 'react'
import { toast } from 'sonner'
import { LIMITS } from '../../common/limits'
import { cn } from '../kit/cn'
import { text } from '../texts'
import { tracker } from '../usage/tracker'

const t = text('common')
const MIB = 1024 * 1024

/** Shows the brand's logo, and takes one by click or drop. */
export function LogoTile({ logo, onChange }: { logo?: string; onChange: (dataUrl: string) => void }) {
  const picker = useRef<HTMLInputElement>(null)

  function choose(file: File | undefined) {
    if (!file) return
    if (file.size > LIMITS.MAX_LOGO_SIZE)
      return toast.error(t('brand.add.logo.sizeLimit', { limit: LIMITS.MAX_LOGO_SIZE / MIB }))
    const reader = new FileReader()
    reader.onload = () => {
      onChange(reader.result as string)
      tracker.track('workspace_brand_logo_upload')
    }
    reader.readAsDataURL(file)
  }

  function onDrop(event: DragEvent) {
    event.preventDefault()
    const file = event.dataTransfer.files[0]
    if (file?.type.startsWith('image/')) choose(file)
  }

  return (
    <>
      <input
        ref={picker}
        type="file"
        accept="image/*"
        hidden
        onChange={event => {
          choose(event.target.files?.[0])
          // The same file can be chosen again.
          event.target.value = ''
        }}
      />
      <button
        type="button"
        aria-label={t('brand.add.logo.uploadAriaLabel')}
        onClick={() => picker.current?.click()}
        onDragOver={event => event.preventDefault()}
        onDrop={onDrop}
        className={cn(
          'group relative flex size-16 shrink-0 flex-col items-center justify-center gap-0.5 overflow-hidden rounded-sheet text-caption text-muted-foreground transition-colors',
          !logo && 'border border-dashed border-border-strong hover:border-primary hover:text-primary',
        )}
      >
        {logo ? (
          <>
            <img src={logo} alt={t('brand.add.logo.removeAriaLabel')} className="size-full object-cover" />
            <span className="absolute inset-0 flex items-center justify-center bg-black/50 text-white opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100">
              {t('brand.add.logo.replaceText')}
            </span>
          </>
        ) : (
          <>
            <ImagePlus aria-hidden className="size-4" />
            {t('brand.add.logo.uploadText')}
          </>
        )}
      </button>
    </>
  )
}
