import { toast } from 'sonner'
import type { FailedImport } from '../../common/knowledge-records'
import { PRACTICE_BRAND, PRACTICE_PLATFORM } from '../../common/platform-names'
import type { Brand } from '../../common/schemas/brands'
import { desktopAPI } from '../bridge'
import { knowledgeApi } from '../knowledge/knowledge-api'
import { getIpcErrorMessage } from '../requests/error-texts'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { brandLogosApi, brandsApi } from './brands-api'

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
export async function isPracticeAvailable() {
  const { data = [] } = await desktopAPI.platforms.listTrackable()
  return data.some(({ code, isAvailable }) => code === PRACTICE_PLATFORM && isAvailable)
}

/**
 * Creates the brand and then adds its logo and files. It throws only if the brand itself cannot be created; other
 * errors are shown and the brand is kept.
 */
export async function createBrand({ name, logo, links, files }: NewBrand): Promise<Brand> {
  const report = (outcome: { status: 'success' | 'failure'; error_message?: string }) =>
    tracker.track('workspace_brand_create_result', {
      source: 'manual',
      has_logo: !!logo,
      website_count: links.length,
      file_count: files.length,
      ...outcome,
    })

  let brand: Brand
  try {
    // Other brands get their platforms in the brand configuration, because asking them costs money.
    const isPractice = name === PRACTICE_BRAND && (await isPracticeAvailable())
    brand = await brandsApi.create({
      name,
      ...(links.length && { website_urls: links }),
      ...(isPractice && { enabled_platforms: [PRACTICE_PLATFORM] }),
    })
  } catch (error) {
    console.error('Failed to create brand:', error)
    report({ status: 'failure', error_message: (error as Error).message })
    throw error
  }
  if (logo) await saveLogo(brand.id, logo)
  if (files.length) await importFiles(brand.id, files)
  report({ status: 'success' })
  return brand
}

async function saveLogo(brandId: string, logo: string) {
  try {
    await brandLogosApi.save(brandId, logo)
  } catch (error) {
    console.error('Failed to save logo:', error)
    toast.error(t('brand.add.logoSaveFailed'))
  }
}

async function importFiles(brandId: string, files: MaterialFile[]) {
  try {
    const { failedTasks } = await knowledgeApi.importBatch({
      brandId,
      // Each choice permits one import, so a file that was chosen twice would seem to have failed.
      filePaths: [...new Set(files.map(({ path }) => path))],
    })
    tellOfRefusedFiles(failedTasks)
  } catch (error) {
    console.error('Failed to import batch files:', error)
    toast.error(t('brand.uploadFailed'))
  }
}

/** Shows one toast per reason, listing the names of the rejected files. */
function tellOfRefusedFiles(failed: FailedImport[]) {
  const names = new Map<string, string[]>()
  for (const { identifier, error } of failed) {
    const isScanned = error.code === 'parse_failed' && error.details?.type === 'scanned_pdf'
    const reason = isScanned
      ? t('knowledge.import.scannedPdfError', '目前暂不支持扫描件')
      : getIpcErrorMessage(error)
    names.set(reason, [...(names.get(reason) ?? []), identifier])
  }
  for (const [reason, files] of names) toast.error(reason, { description: files.join('、') })
}
