import type { GroupedQuestions, Question, QuestionItem } from '../../common/schemas/questions'
import { BaseRepository } from './base-repository'

/** Stores the question matrix of each brand. */
export class GeoQuestionsRepo extends BaseRepository<Question> {
  protected readonly tableName = 'geo_questions'

  /** Lists the brand's questions, newest first. */
  override listByBrandId(brandId: string): Question[] {
    return this.all(
      'SELECT * FROM geo_questions WHERE brand_id = ? ORDER BY created_at DESC, rowid DESC',
      brandId,
    )
  }

  /** Groups the brand's questions by product. Both questions and groups are ordered newest first. */
  listByBrandIdGrouped(brandId: string): GroupedQuestions {
    const brandQuestions: Question[] = []
    const byProduct = new Map<string, Question[]>()
    for (const question of this.listByBrandId(brandId)) {
      const { product_id: productId } = question
      if (productId === null) brandQuestions.push(question)
      else if (byProduct.has(productId)) byProduct.get(productId)!.push(question)
      else byProduct.set(productId, [question])
    }
    return {
      brandQuestions,
      productQuestions: [...byProduct].map(([productId, questions]) => ({ productId, questions })),
    }
  }

  /** Adds and updates questions in one transaction. Questions that are not in the list stay unchanged. */
  syncQuestions(brandId: string, items: readonly QuestionItem[]) {
    const now = this.now()
    const insert = this.prepare(
      `INSERT INTO geo_questions (
        id, brand_id, product_id, question_content, source_type, question_type, difficulty_level,
        micro_type, sub_scenario, search_intent, core_advantage, created_at, updated_at
      ) VALUES (
        @id, @brand_id, @product_id, @question_content, @source_type, @question_type, @difficulty_level,
        @micro_type, @sub_scenario, @search_intent, @core_advantage, @created_at, @updated_at
      )`,
    )
    const update = this.prepare(
      `UPDATE geo_questions SET
        product_id = @product_id, question_content = @question_content, source_type = @source_type,
        question_type = @question_type, difficulty_level = @difficulty_level, micro_type = @micro_type,
        sub_scenario = @sub_scenario, search_intent = @search_intent, core_advantage = @core_advantage,
        updated_at = @updated_at
      WHERE id = @id`,
    )
    // Questions may swap texts, so every changed question releases its old text before any gets its new one.
    const giveTextUp = this.prepare('UPDATE geo_questions SET question_content = id WHERE id = ?')

    this.db.transaction(() => {
      const current = new Map(this.listByBrandId(brandId).map(question => [question.id, question]))
      for (const { id = '', question_content, product_id = null } of items) {
        const known = current.get(id)
        if (known && (known.question_content !== question_content || known.product_id !== product_id))
          giveTextUp.run(id)
      }
      for (const item of items) {
        const isKnown = item.id !== undefined && current.has(item.id)
        const statement = isKnown ? update : insert
        statement.run({
          id: isKnown ? item.id : this.generateId(),
          brand_id: brandId,
          product_id: item.product_id ?? null,
          question_content: item.question_content,
          source_type: item.source_type ?? 0,
          question_type: item.question_type ?? 0,
          difficulty_level: item.difficulty_level ?? null,
          micro_type: item.micro_type ?? null,
          sub_scenario: item.sub_scenario ?? null,
          search_intent: item.search_intent ?? null,
          core_advantage: item.core_advantage ?? null,
          created_at: item.created_at || now,
          updated_at: now,
        })
      }
    })()
  }
}
