import { mkdir, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { AppError } from '../../common/app-error'
import type { EmbeddedPage } from './embedded-page'

export interface Area {
  x: number
  y: number
  width: number
  height: number
}

export type CaptureReason = 'manual' | 'auto_failure'
export type CaptureTarget = Area | { rect?: Area; outputPath?: string }
type CaptureResult = { width: number; height: number } & (
  | { path: string; base64?: undefined }
  | { base64: string; path?: undefined }
)

/** Takes a screenshot of the page and writes it to a file or returns it as base64. */
export async function capture(
  page: EmbeddedPage,
  reason: CaptureReason,
  target: CaptureTarget = {},
): Promise<CaptureResult> {
  requirePermission(page, reason)
  const { rect, outputPath } = 'x' in target ? { rect: target } : target
  const png = Buffer.from(await page.requireView().capture(rect))
  const size = sizeOfPng(png)
  if (!outputPath) return { base64: png.toString('base64'), ...size }
  await mkdir(dirname(outputPath), { recursive: true })
  await writeFile(outputPath, png)
  return { path: outputPath, ...size }
}

/** While the user controls the page, screenshots are allowed only to explain why a workflow failed. */
function requirePermission({ state }: EmbeddedPage, reason: CaptureReason) {
  if (state === 'idle' || state === 'opening')
    throw new AppError(
      'validation',
      `无法截图：浏览器当前状态为 ${state}，需要 agent_control 或 user_control`,
      { currentState: state },
    )
  if (state === 'user_control' && reason === 'manual')
    throw new AppError('validation', '用户控制状态下禁止主动截图，仅允许工作流失败时的自动截图')
}

/** Reads the size from the header at the start of every PNG file. */
const sizeOfPng = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
