import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { GeoQuestionsRepo } from '../../main/db/geo-questions-repo'
import { ProductRepo } from '../../main/db/product-repo'
import { insertBrand, openTestDatabase } from '../../main/db/testing'

export const brandId = '2c963f66-58cc-4372-a567-0e02b2c3d479'

/** Creates the database with one brand, five products, and questions spread evenly over the brand and its products. */
export async function storeConfiguredBrand(userDataDir: string, questionCount: number) {
  const db = openTestDatabase()
  insertBrand(db, brandId, '禾烛照明')
  const products = new ProductRepo(db)
  const productIds = [1, 2, 3, 4, 5].map(
    number =>
      products.create({
        brand_id: brandId,
        name: `台灯 L${number}`,
        keywords: ['护眼'],
        description: '给小学生写作业用的台灯。',
      }).id,
  )
  new GeoQuestionsRepo(db).syncQuestions(
    brandId,
    Array.from({ length: questionCount }, (_, index) => ({
      product_id: [null, ...productIds][index % 6],
      question_content: `问题 ${index}`,
      question_type: index % 3,
    })),
  )
  mkdirSync(userDataDir, { recursive: true })
  await db.backup(join(userDataDir, 'velmora.db'))
}
