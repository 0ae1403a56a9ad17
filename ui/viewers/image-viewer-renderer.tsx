import { memo } from 'react'

export const ImageViewerRenderer = memo(function ImageViewerRenderer({
  url,
  fileName,
}: {
  url: string
  fileName?: string
}) {
  return (
    <div className="flex size-full items-center justify-center bg-[radial-gradient(var(--color-border)_1px,transparent_1px)] bg-size-[16px_16px] p-6">
      <img src={url} alt={fileName || 'image'} className="max-h-full max-w-full object-scale-down" />
    </div>
  )
})
