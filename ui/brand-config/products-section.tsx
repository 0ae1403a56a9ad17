/*
 * Shows a brand's products as cards with their details and questions, and opens the dialogs that
 * add, edit or delete one. The data and the writes come from `config`, while this component only
 * keeps which product each dialog is about. Adding is editing `EMPTY_PRODUCT`, so both use the
 * same dialog. With `isConfigured` set, the buttons for adding, editing and deleting are left out.
 */
import { Package } from 'lucide-react'
import { formKey, useInterruptedForm } from '../kept-edits'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { ProductDialog } from './forms/product-dialog'
import { MAX_COUNT } from './limits'
import { QuestionList } from './questions/question-list'
import type { QuestionMatrix } from './questions/use-question-matrix'
import { EMPTY_PRODUCT, type UiProduct } from './records'
import {
  AddButton,
  Card,
  CardActions,
  DeleteConfirmation,
  Details,
  EmptyBox,
  Identity,
  PlaceholderCard,
  Section,
  Tags,
} from './section-parts'
import { actionType } from './usage'
import type { BrandConfigData } from './use-brand-config'
import { useOpening } from './use-opening'

const t = text('workspace')

export function ProductsSection({
  brandId,
  config,
  matrix,
}: {
  brandId: string
  config: BrandConfigData
  /**
   * Shared by the question lists of all cards. It has a single `editor`, so opening one in another
   * card replaces the one before.
   */
  matrix: QuestionMatrix
}) {
  // Without `state` a placeholder stands in for the cards, and the add button counts 0 products.
  const { state, loading, isConfigured } = config
  // The dialog is rendered as long as there is a subject, and `open` alone shows or hides it. A
  // changed `key` makes React mount a new dialog, so no component state carries over from the
  // previous one.
  const dialog = useOpening<UiProduct>()
  // The confirmation closes when the deletion settles, whether it succeeded or failed.
  const deletion = useOpening<UiProduct>()
  // A constant stays narrowed to a product inside the `onConfirm` callback.
  const toDelete = deletion.subject
  useInterruptedForm(
    state && [...state.products, EMPTY_PRODUCT],
    ({ id }: UiProduct) => formKey(brandId, 'product', id),
    dialog.show,
  )

  // Only clicks come through here. `useInterruptedForm` is given `dialog.show` itself, so a form
  // that it reopens is not reported as a click.
  function edit(product: UiProduct) {
    const { id: product_id } = product
    tracker.track('workspace_brand_config_click', {
      brand_id: brandId,
      target: 'product',
      action_type: actionType(product_id),
      product_id,
    })
    dialog.show(product)
  }

  return (
    <Section
      icon={Package}
      title={t('bc.productTab')}
      action={
        !isConfigured && (
          <AddButton
            label={t('bc.addProduct')}
            count={state?.products.length ?? 0}
            limit={MAX_COUNT.PRODUCT}
            loading={loading}
            onClick={() => edit(EMPTY_PRODUCT)}
          />
        )
      }
    >
      {!state && <PlaceholderCard />}
      {state?.products.length === 0 && <EmptyBox>{t('bc.noProductData')}</EmptyBox>}
      {state?.products.map(product => (
        <Card key={product.id}>
          <div className="flex gap-2 py-3.5">
            <Identity
              name={product.name}
              industry={product.industry}
              aliases={product.aliases}
              website={product.website_url}
            />
            {!isConfigured && (
              <CardActions onEdit={() => edit(product)} onDelete={() => deletion.show(product)} />
            )}
          </div>
          {(product.description || product.keywords.length > 0) && (
            <Details description={product.description}>
              <Tags tags={product.keywords} />
            </Details>
          )}
          <QuestionList matrix={matrix} productId={product.id} isConfigured={isConfigured} />
        </Card>
      ))}
      {dialog.subject && (
        <ProductDialog
          key={dialog.key}
          open={dialog.open}
          onClose={dialog.close}
          brandId={brandId}
          product={dialog.subject}
          brandIndustry={state?.basicInfo.industry ?? ''}
          onSave={config.handleSaveProduct}
        />
      )}
      {toDelete && (
        <DeleteConfirmation
          open={deletion.open}
          title={t('bc.deleteProduct')}
          description={t('bc.deleteProductConfirm', { name: toDelete.name })}
          onConfirm={() => config.deleteProduct(toDelete).finally(deletion.close)}
          onCancel={deletion.close}
        />
      )}
    </Section>
  )
}
