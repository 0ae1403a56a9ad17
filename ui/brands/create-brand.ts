import { toast } from 'sonner'
import type { BrandSetup } from '../../common/ipc/requests-brands'
import { isPracticeAvailable, isPracticeBrand, PRACTICE_PLATFORM } from '../../common/practice'
import type { Brand } from '../../common/schemas/brands'
import { desktopAPI } from '../bridge'
import { getIpcErrorMessage } from '../requests/error-texts'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { brandsApi } from './brands-api'

const t = text('common')

/** A file on the user's disk that goes into the brand's knowledge base. */
export interface MaterialFile {
  path: string
  name: string
  /** In bytes. */
  size: number
}

interface NewBrand {
  name: string
  /** A data URL. */
  logo?: string
  links: string[]
  files: MaterialFile[]
}

/** A failure counts as "no" and shows no toast. */
export async function canPractise() {
  const { data = [] } = await desktopAPI.platforms.listTrackable()
  return isPracticeAvailable(data)
}

/** The id of the notice that offers to open a new brand. */
export const createdNoticeId = (brandId: string) => `brand-created-${brandId}`

/** Creates the brand with its logo and files. Errors are shown and thrown. */
export async function createBrand({ name, logo, links, files }: NewBrand): Promise<Brand> {
  const report = (outcome: { status: 'success' | 'failure'; error_message?: string }) =>
    tracker.track('workspace_brand_create_result', {
      source: 'manual',
      has_logo: !!logo,
      website_count: links.length,
      file_count: files.length,
      ...outcome,
    })

  try {
    // Other brands get their platforms in the brand configuration, because asking them costs money.
    const isPractice = isPracticeBrand({ name }) && (await canPractise())
    const brand = await brandsApi.create({
      name,
      ...(links.length && { website_urls: links }),
      ...(isPractice && { enabled_platforms: [PRACTICE_PLATFORM] }),
      // Each choice permits one import, so a file that was chosen twice would seem to have failed.
      material: { logo, filePaths: [...new Set(files.map(({ path }) => path))] },
    })
    report({ status: 'success' })
    return brand
  } catch (error) {
    console.error('Failed to create brand:', error)
    report({ status: 'failure', error_message: (error as Error).message })
    throw error
  }
}

/** Says which parts of a new brand's material are missing: one toast per reason, with the names of the files. */
export function tellOfMissingMaterial({ failedFiles, hasLogoFailed }: BrandSetup) {
  if (hasLogoFailed) toast.error(t('brand.add.logoSaveFailed'), { id: 'logo-failed' })
  const names = new Map<string, string[]>()
  for (const { identifier, error } of failedFiles) {
    const isScanned = error.code === 'parse_failed' && error.details?.type === 'scanned_pdf'
    const reason = isScanned
      ? t('knowledge.import.scannedPdfError', '目前暂不支持扫描件')
      : getIpcErrorMessage(error)
    names.set(reason, [...(names.get(reason) ?? []), identifier])
  }
  for (const [reason, files] of names)
    toast.error(reason, {
      id: reason,
      description: files.join('、'),
      duration: Number.POSITIVE_INFINITY,
      closeButton: true,
    })
}
