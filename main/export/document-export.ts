import { join } from 'node:path'
import type { z } from 'zod'
import { AppError } from '../../common/app-error'
import { replaceFile } from '../../common/files'
import type { exportSchema } from '../../common/ipc/requests-knowledge'
import type { DocumentExportResult } from '../../common/knowledge-records'
import { untilAborted } from '../../common/until-aborted'
import type { Application, Dialogs, SaveTarget } from '../../runtime/types'
import { AsyncSemaphore } from '../base/async-semaphore'
import { saveFailure } from '../base/save-target'
import { runJob } from '../base/thread-client'
import { getBrandDir } from '../base/user-data'
import type { Converted, convertToDocx } from './docx-thread'
import type { buildPrintPage } from './print-page-thread'

const STEP_TIMEOUT_MS = 60_000
const SEMAPHORE_OWNER = 'document-export'

const FORMATS = {
  // Printing is three steps in one call: loading, waiting for pictures and fonts, and the print itself.
  pdf: { label: 'PDF', filterName: 'PDF', timeoutMs: 3 * STEP_TIMEOUT_MS },
  docx: { label: 'DOCX', filterName: 'Word', timeoutMs: STEP_TIMEOUT_MS },
}

interface Dependencies {
  userDataDir: string
  /** The folder of the built threads; `out/main` in the application. */
  programDir: string
  printToPdf: Application['printToPdf']
}

type AskWhereToSave = (options: Parameters<Dialogs['saveFile']>[1]) => Promise<SaveTarget | null>

export type DocumentExport = ReturnType<typeof createDocumentExport>

/** Exports Markdown documents as PDF and Word files. */
export function createDocumentExport({ userDataDir, programDir, printToPdf }: Dependencies) {
  const quit = new AbortController()
  const printing = new AsyncSemaphore(1)

  /** Runs one conversion within its format's time limit, and stops it when that passes or the application quits. */
  async function convert(format: keyof typeof FORMATS, work: (signal: AbortSignal) => Promise<Converted>) {
    const { label, timeoutMs } = FORMATS[format]
    quit.signal.throwIfAborted()
    const stop = new AbortController()
    const timer = setTimeout(() => stop.abort(new AppError('timeout', `${label} 导出超时`)), timeoutMs)
    const stopAtQuit = () => stop.abort(quit.signal.reason)
    quit.signal.addEventListener('abort', stopAtQuit)
    try {
      const converted = await untilAborted(work(stop.signal), stop.signal)
      if (!converted.bytes.length) throw new AppError('io_error', `${label} 生成结果为空`)
      return converted
    } catch (error) {
      throw error instanceof AppError
        ? error
        : new AppError('io_error', `${label} 导出失败`, { error: String(error) })
    } finally {
      clearTimeout(timer)
      quit.signal.removeEventListener('abort', stopAtQuit)
    }
  }

  async function exportToPdf(page: string) {
    await printing.acquire(SEMAPHORE_OWNER)
    try {
      return await convert('pdf', async signal => {
        const { pdf, missingPictures } = await printToPdf(page, signal)
        return { bytes: pdf, missingPictures }
      })
    } finally {
      printing.release(SEMAPHORE_OWNER)
    }
  }

  const exportToDocx = (page: string) =>
    convert('docx', signal =>
      runJob<typeof convertToDocx>(join(programDir, 'docx-thread.js'), page, { signal }),
    )

  return {
    /** Converts before the dialog opens, so that the file can be written as soon as a path is chosen. */
    async executeDocumentExport(
      { markdown, format, fileName, brandId, title }: z.output<typeof exportSchema>,
      askWhereToSave: AskWhereToSave,
    ): Promise<DocumentExportResult> {
      const startedAt = Date.now()
      const knowledgeDir = join(getBrandDir(userDataDir, brandId), 'knowledge')
      const script = join(programDir, 'print-page-thread.js')
      const content = runJob<typeof buildPrintPage>(
        script,
        { markdown, title, knowledgeDir },
        { signal: quit.signal },
      ).then(format === 'pdf' ? exportToPdf : exportToDocx)
      const name = `${fileName.replace(/\.(md|markdown|txt)$/i, '')}.${format}`
      const filters = [{ name: FORMATS[format].filterName, extensions: [format] }]
      const [{ bytes, missingPictures }, target] = await Promise.all([
        content,
        askWhereToSave({ name, filters, content }),
      ])
      if (!target) return { canceled: true, durationMs: Date.now() - startedAt }
      try {
        replaceFile(target.path, bytes)
      } catch (error) {
        throw saveFailure(target, error, '文件写入失败')
      }
      return {
        canceled: false,
        filePath: target.path,
        byteSize: bytes.length,
        missingPictures,
        durationMs: Date.now() - startedAt,
      }
    },

    /** Ends the conversions in progress and refuses new ones. */
    destroyAll: () => quit.abort(new AppError('aborted', '导出已取消')),
  }
}
