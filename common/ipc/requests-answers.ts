import { z } from 'zod'
import {
  type SearchResult,
  type SearchResultKeyword,
  type SearchResultProd,
  type SearchResultRef,
  searchResultCreateSchema,
  searchResultKeywordCreateSchema,
  searchResultProdCreateSchema,
  searchResultRefCreateSchema,
} from '../schemas/answers'
import { type ContentChannel, contentChannelCreateSchema } from '../schemas/content-channels'
import {
  type BrandIndex,
  type EmotionIndex,
  geoBrandIndicesUpsertSchema,
  geoEmotionIndicesUpsertSchema,
  geoPreferenceIndicesUpsertSchema,
  type PreferenceIndex,
} from '../schemas/indices'
import { brandId, nothing } from './guards'
import { request } from './request'

const byId = z.object({ id: z.string() })
const ofAnswer = z.object({ searchResultId: z.string() })
const ofDay = z.object({ brandId, date: z.string() })
const indexRows = z.object({
  brandId,
  /** A range of business days. It filters the list only when both dates are given. */
  startDate: z.string().optional(),
  endDate: z.string().optional(),
  platformCode: z.string().default('all'),
})

/** Requests for stored answers, their related records and the daily index rows computed from them. */
export const answerRequests = {
  'search-results:list': request(z.object({ brandId })).returns<SearchResult[]>(),
  'search-results:get': request(byId).returns<SearchResult>(),
  'search-results:create': request(searchResultCreateSchema, { perMinute: 30 }).returns<SearchResult>(),
  'search-results:delete': request(byId, { perMinute: 10 }).returns<void>(),

  'search-result-prods:list': request(ofAnswer).returns<SearchResultProd[]>(),
  'search-result-prods:create': request(searchResultProdCreateSchema, {
    perMinute: 30,
  }).returns<SearchResultProd>(),
  'search-result-refs:list': request(ofAnswer).returns<SearchResultRef[]>(),
  'search-result-refs:create': request(searchResultRefCreateSchema, {
    perMinute: 30,
  }).returns<SearchResultRef>(),
  'search-result-keywords:list': request(ofAnswer).returns<SearchResultKeyword[]>(),
  'search-result-keywords:create': request(searchResultKeywordCreateSchema, {
    perMinute: 30,
  }).returns<SearchResultKeyword>(),

  'content-channels:list': request(nothing).returns<ContentChannel[]>(),
  'content-channels:get': request(byId).returns<ContentChannel>(),
  'content-channels:create': request(contentChannelCreateSchema, { perMinute: 10 }).returns<ContentChannel>(),
  'content-channels:getByIDs': request(z.object({ ids: z.array(z.string()) })).returns<ContentChannel[]>(),

  'brand-indices:list': request(indexRows.extend({ questionType: z.int().optional() })).returns<
    BrandIndex[]
  >(),
  'brand-indices:upsert': request(geoBrandIndicesUpsertSchema, { perMinute: 10 }).returns<BrandIndex>(),
  'brand-indices:deleteByDate': request(ofDay, { perMinute: 10 }).returns<void>(),
  'emotion:list': request(indexRows).returns<EmotionIndex[]>(),
  'emotion:upsert': request(geoEmotionIndicesUpsertSchema, { perMinute: 10 }).returns<EmotionIndex>(),
  'emotion:deleteByDate': request(z.object({ productId: z.string(), date: z.string() }), {
    perMinute: 10,
  }).returns<void>(),
  'preference-indices:list': request(indexRows).returns<PreferenceIndex[]>(),
  'preference-indices:upsert': request(geoPreferenceIndicesUpsertSchema, {
    perMinute: 10,
  }).returns<PreferenceIndex>(),
  'preference-indices:deleteByDate': request(ofDay, { perMinute: 10 }).returns<void>(),
}
