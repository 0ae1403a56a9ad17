import { z } from 'zod'
import { MAX_EXPORT_LENGTH } from '../knowledge'
import type {
  DocumentExportResult,
  GlobalSearchReply,
  ImportBatchResult,
  KnowledgeHit,
  KnowledgeItemSummary,
  KnowledgeTreeNode,
  MoveResult,
  RemoteParseStatus,
  StartupReport,
  UnfinishedImport,
} from '../knowledge-records'
import { type KnowledgeItem, knowledgeItemCreateSchema } from '../schemas/knowledge-items'
import { brandId, checkedBy, knowledgePath, nothing, validateFileName } from './guards'
import { request } from './request'

type Done = { success: true }

const inBrand = z.object({ brandId })
const folder = inBrand.extend({ dirPath: knowledgePath })
const item = inBrand.extend({ id: knowledgePath })
const move = {
  targetDirPath: knowledgePath,
  conflictResolution: z.enum(['cancel', 'keepBoth', 'overwrite']).optional(),
}
/** The modification time that the window last saw. It is accepted and ignored. */
const updatedAt = z.union([z.number(), z.string()]).optional()

const folderRename = inBrand.extend({ oldDirPath: knowledgePath, newDirPath: knowledgePath })

/** A brand's knowledge base. The id of a document is its path. */
export const knowledgeRequests = {
  /** Without a brand, the row that was written last is returned. */
  'knowledge:get': request(
    z.object({ id: knowledgePath, brandId: brandId.optional() }),
  ).returns<KnowledgeItem>(),
  'knowledge:getTree': request(inBrand).returns<KnowledgeTreeNode[]>(),
  'knowledge:getByPath': request(inBrand.extend({ filePath: knowledgePath })).returns<KnowledgeItem | null>(),
  'knowledge:search': request(
    inBrand.extend({
      query: z.string(),
      tags: z.array(z.string()).optional(),
      limit: z.number().optional(),
      semantic: z.boolean().optional(),
      runId: z.string().optional(),
      source: z.string().optional(),
    }),
  ).returns<KnowledgeHit[]>(),
  'knowledge:globalSearch': request(
    inBrand.extend({
      query: z.string().default(''),
      caseSensitive: z.boolean().default(false),
      wholeWord: z.boolean().default(false),
      useRegex: z.boolean().default(false),
      /** The largest number of matching lines. */
      limit: z.int().min(0).default(1000),
      searchId: z.string().optional(),
    }),
  ).returns<GlobalSearchReply>(),

  'knowledge:createDirectory': request(folder).returns<Done>(),
  'knowledge:deleteDirectory': request(folder).returns<Done>(),
  'knowledge:renameDirectory': request(folderRename).returns<Done>(),
  'fs:createDirectory': request(folder, { args: ['brandId', 'dirPath'] }).returns<Done>(),
  'fs:deleteDirectory': request(folder, { args: ['brandId', 'dirPath'] }).returns<Done>(),
  'fs:renameDirectory': request(folderRename, {
    args: ['brandId', 'oldDirPath', 'newDirPath'],
  }).returns<Done>(),
  'knowledge:moveDirectory': request(folder.extend(move)).returns<MoveResult>(),

  'knowledge:create': request(
    knowledgeItemCreateSchema.extend({
      brand_id: brandId,
      file_path: knowledgePath,
      content: z.string().default(''),
    }),
  ).returns<KnowledgeItemSummary>(),
  'knowledge:renameItem': request(
    item.extend({ newTitle: z.string(), newFileName: checkedBy(validateFileName), updatedAt }),
  ).returns<KnowledgeItem>(),
  'knowledge:moveItem': request(item.extend({ ...move, updatedAt })).returns<MoveResult>(),
  'knowledge:delete': request(item).returns<Done>(),

  'knowledge:rebuildIndex': request(inBrand).returns<Done>(),
  'knowledge:verifyStartup': request(inBrand).returns<StartupReport>(),
  /** Replies at once; the sync continues in the background. */
  'knowledge:syncFileChange': request(
    inBrand.extend({ eventType: z.enum(['rename', 'change']), filename: z.string() }),
  ).returns<Done>(),
}

const ofImport = z.object({ id: z.string() })
const ofFetch = z.object({ requestId: z.string() })

/** Imports of files and web pages. A file must have been chosen in a dialog or dropped onto the window. */
export const importRequests = {
  'knowledge:importFile': request(inBrand.extend({ filePath: z.string() })).returns<KnowledgeItemSummary>(),
  'knowledge:importBatch': request(
    inBrand.extend({ filePaths: z.array(z.string()), targetDirPath: knowledgePath.optional() }),
  ).returns<ImportBatchResult>(),
  'knowledge:listUnfinishedImports': request(nothing).returns<UnfinishedImport[]>(),
  'knowledge:resumeImport': request(ofImport).returns<ImportBatchResult>(),
  'knowledge:forgetImport': request(ofImport).returns<void>(),
  'knowledge:importUrl': request(
    inBrand.extend({
      url: z.string(),
      targetDirPath: knowledgePath.optional(),
      requestId: z.string().optional(),
    }),
  ).returns<KnowledgeItem>(),
  'knowledge:cancelImportUrl': request(ofFetch).returns<void>(),
  'urlfetch:register': request(ofFetch.extend({ webContentsId: z.number() })).returns<void>(),
  'urlfetch:failure': request(ofFetch.extend({ reason: z.string() })).returns<void>(),
}

/** The optional service that parses documents which the local parsers cannot read. */
export const remoteParserRequests = {
  'remote:upload': request(
    z.object({ filePath: z.string(), parseType: z.string().default('generic') }),
  ).returns<{ taskId: string }>(),
  'remote:poll': request(z.object({ taskId: z.string() })).returns<RemoteParseStatus>(),
}

export const exportSchema = z.object({
  markdown: z.string().max(MAX_EXPORT_LENGTH),
  format: z.enum(['pdf', 'docx']),
  fileName: z
    .string()
    .min(1)
    .max(255)
    .regex(/^[^/\\]*$/, 'fileName 含非法路径分隔符'),
  brandId: z
    .string()
    .min(1)
    .max(64)
    .regex(/^[\w-]*$/, 'brandId 格式非法'),
  title: z.string().default('Document'),
})

export const exportRequests = {
  'dialog:exportDocument': request(exportSchema).returns<DocumentExportResult>(),
}
