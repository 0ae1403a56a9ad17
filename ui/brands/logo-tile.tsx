import { toast } from 'sonner'
import { LIMITS } from '../../common/limits'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { LogoPicker } from './logo-picker'

const t = text('common')
const MIB = 1024 * 1024

function checkSize(file: File) {
  const fits = file.size <= LIMITS.MAX_LOGO_SIZE
  if (!fits) toast.error(t('brand.add.logo.sizeLimit', { limit: LIMITS.MAX_LOGO_SIZE / MIB }))
  return fits
}

/** The logo picker of a new brand. */
export const LogoTile = ({ logo, onChange }: { logo?: string; onChange: (dataUrl: string) => void }) => (
  <LogoPicker
    logo={logo}
    label={t('brand.add.logo.uploadAriaLabel')}
    caption={t(logo ? 'brand.add.logo.replaceText' : 'brand.add.logo.uploadText')}
    alt={t('brand.add.logo.removeAriaLabel')}
    accepts={checkSize}
    onChange={dataUrl => {
      onChange(dataUrl)
      tracker.track('workspace_brand_logo_upload')
    }}
  />
)
