import type { QuestionItem } from '../../common/schemas/questions'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'
import type { CompetitorData, ProductData } from './records'

// A failure of any of these requests is shown, reported and thrown.

export const productsApi = {
  /** Oldest first. */
  list: async (brandId: string) => unwrapIpcResult(await desktopAPI.products.list({ brandId })),
  create: async (brandId: string, data: ProductData) =>
    unwrapIpcResult(await desktopAPI.products.create({ brandId, data })),
  update: async (id: string, data: Partial<ProductData>) =>
    unwrapIpcResult(await desktopAPI.products.update({ id, data })),
  delete: async (id: string) => unwrapIpcResult(await desktopAPI.products.delete({ id })),
}

export const competitorsApi = {
  /** Newest first. */
  list: async (brandId: string) => unwrapIpcResult(await desktopAPI.competitors.list({ brandId })),
  create: async (brandId: string, data: CompetitorData) =>
    unwrapIpcResult(await desktopAPI.competitors.create({ brandId, data })),
  update: async (id: string, data: Partial<CompetitorData>) =>
    unwrapIpcResult(await desktopAPI.competitors.update({ id, data })),
  delete: async (id: string) => unwrapIpcResult(await desktopAPI.competitors.delete({ id })),
}

export const questionsApi = {
  /** Newest first. */
  list: async (brandId: string) => unwrapIpcResult(await desktopAPI.questions.list({ brandId })),
  sync: async (brandId: string, items: QuestionItem[]) =>
    unwrapIpcResult(await desktopAPI.questions.sync({ brand_id: brandId, items })),
  remove: async (brandId: string, questionId: string) =>
    unwrapIpcResult(await desktopAPI.questions.remove({ brandId, questionId })),
}
