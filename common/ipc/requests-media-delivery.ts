import { z } from 'zod'
import type * as Media from '../media-delivery'
import {
  createPaymentTransactionSchema,
  createPreviewSchema,
  getPinnedPlatformsSchema,
  getRecommendedIndustriesSchema,
  getRecommendedSourcePlatformsSchema,
  paymentIdParamSchema,
  queryMediaPlatformsSchema,
  togglePinnedPlatformSchema,
} from '../schemas/media-delivery'
import { validateBrandId } from './guards'
import { request } from './request'

/** Checks the form of the brand id after the schema, so that a missing id gets the schema's message. */
const ofBrand = <S extends z.ZodType<{ brandId: string }>>(schema: S) =>
  schema.transform(input => {
    validateBrandId(input.brandId)
    return input
  })

/** The media catalogue, the article preview and the payment of placements. */
export const mediaDeliveryRequests = {
  'media-delivery:get-industries': request(
    z.object({ forceRefresh: z.boolean().optional() }).optional(),
  ).returns<Media.IndustryDictionary>(),
  'media-delivery:get-recommended-industries': request(
    ofBrand(getRecommendedIndustriesSchema),
  ).returns<Media.IndustryRecommendation>(),
  'media-delivery:get-recommended-source-platforms': request(
    ofBrand(getRecommendedSourcePlatformsSchema),
  ).returns<string[]>(),
  'media-delivery:get-pinned-platforms': request(ofBrand(getPinnedPlatformsSchema)).returns<string[]>(),
  'media-delivery:toggle-pinned-platform': request(
    ofBrand(togglePinnedPlatformSchema),
  ).returns<Media.PinToggleResult>(),
  'media-delivery:get-platforms': request(queryMediaPlatformsSchema).returns<Media.MediaPlatformPage>(),
  'media-delivery:create-preview': request(createPreviewSchema).returns<Media.ArticlePreview>(),
  'media-delivery:create-payment-transaction': request(
    createPaymentTransactionSchema,
  ).returns<Media.PaymentTransaction>(),
  'media-delivery:get-payment-transaction': request(paymentIdParamSchema, {
    args: ['paymentId'],
  }).returns<Media.PaymentTransaction>(),
  'media-delivery:close-payment-transaction': request(paymentIdParamSchema, {
    args: ['paymentId'],
  }).returns<Media.PaymentTransaction>(),
}
