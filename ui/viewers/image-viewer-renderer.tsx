import { memo, useState } from 'react'
import { ViewFailure } from './view-failure'

export const ImageViewerRenderer = memo(function ImageViewerRenderer({
  url,
  fileName,
}: {
  url: string
  fileName?: string
}) {
  const [brokenUrl, setBrokenUrl] = useState<string>()
  if (brokenUrl === url) return <ViewFailure title="图片加载失败" hint="文件可能已损坏，请检查文件是否完整" />
  return (
    <div className="flex size-full items-center justify-center bg-[radial-gradient(var(--color-border)_1px,transparent_1px)] bg-size-[16px_16px] p-6">
      <img
        src={url}
        alt={fileName || 'image'}
        className="max-h-full max-w-full object-scale-down"
        onError={() => setBrokenUrl(url)}
      />
    </div>
  )
})
