import { ImagePlus } from 'lucide-react'
import { type DragEvent, useRef } from 'react'
import { toast } from 'sonner'
import { cn } from '../kit/cn'
import { text } from '../texts'

const t = text('common')

/** Shows a logo, and takes another by click or drop. */
export function LogoPicker({
  logo,
  label,
  caption = label,
  alt = '',
  className,
  accepts = () => true,
  onChange,
}: {
  logo?: string
  label: string
  /** The visible text, where it differs from the accessible label. */
  caption?: string
  alt?: string
  className?: string
  /** Returns false to refuse a file. */
  accepts?: (file: File) => boolean
  onChange: (dataUrl: string) => void
}) {
  const picker = useRef<HTMLInputElement>(null)

  function choose(file: File | undefined) {
    if (!file || !accepts(file)) return
    const reader = new FileReader()
    reader.onload = async () => {
      const image = new Image()
      image.src = reader.result as string
      try {
        await image.decode()
        onChange(image.src)
      } catch {
        toast.error(t('brand.add.logo.unreadable'))
      }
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
        aria-label={label}
        onClick={() => picker.current?.click()}
        onDragOver={event => event.preventDefault()}
        onDrop={onDrop}
        className={cn(
          'group relative flex size-16 shrink-0 flex-col items-center justify-center gap-0.5 overflow-hidden rounded-sheet text-caption text-muted-foreground transition-colors',
          !logo && 'border border-dashed border-border-strong hover:border-primary hover:text-primary',
          className,
        )}
      >
        {logo ? (
          <>
            <img src={logo} alt={alt} className="size-full object-cover" />
            <span className="absolute inset-0 flex items-center justify-center bg-black/50 text-white opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100">
              {caption}
            </span>
          </>
        ) : (
          <>
            <ImagePlus aria-hidden className="size-4" />
            {caption}
          </>
        )}
      </button>
    </>
  )
}
