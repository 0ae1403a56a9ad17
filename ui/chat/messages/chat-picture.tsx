import { useQuery } from '@tanstack/react-query'
import { ImageIcon } from 'lucide-react'
import { useState } from 'react'
import { desktopAPI } from '../../bridge'
import { Button } from '../../kit/button'
import { text } from '../../texts'
import { useWorkspaceStore } from '../../workspace-store'
import { escapeHashesInName, qualifyPath } from '../files/file-paths'

const t = text('workspace')

/** A picture in a text of the agent. */
export function ChatPicture({ src, alt = '' }: { src?: string; alt?: string }) {
  if (!src || !URL.canParse(src, 'https://localhost')) return alt
  const isFromWeb = /^(https?:)?\/\//i.test(src)
  return isFromWeb ? <WebPicture address={src} alt={alt} /> : <BrandPicture path={src} alt={alt} />
}

/**
 * Loads only on a click: a web page can talk the agent into drawing a picture whose address contains the brand's data.
 */
function WebPicture({ address, alt }: { address: string; alt: string }) {
  const [isShown, setIsShown] = useState(false)
  // Many picture hosts refuse a request that names another site.
  if (isShown) return <img src={address} alt={alt} referrerPolicy="no-referrer" />
  const { host } = new URL(address, 'https://localhost')
  return (
    <Button variant="outline" size="sm" title={alt} className="max-w-full" onClick={() => setIsShown(true)}>
      <ImageIcon />
      <span className="truncate">{t('chat.showPicture', { host })}</span>
    </Button>
  )
}

function BrandPicture({ path, alt }: { path: string; alt: string }) {
  const brandId = useWorkspaceStore(store => store.currentBrand?.id)
  const file = qualifyPath(escapeHashesInName(path), brandId)
  const { data: picture } = useQuery({
    queryKey: ['chat-picture', file],
    queryFn: async () => (await desktopAPI.localfiles.readBinary(file)).data?.dataUrl ?? null,
  })
  return picture ? <img src={picture} alt={alt} /> : alt
}
