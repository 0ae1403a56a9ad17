import { Package } from 'lucide-react'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { ProductDialog } from './forms/product-dialog'
import { MAX_COUNT } from './limits'
import { QuestionList } from './questions/question-list'
import type { QuestionMatrix } from './questions/use-question-matrix'
import type { UiProduct } from './records'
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

const NEW_PRODUCT: UiProduct = {
  product_name: '',
  industry: '',
  product_website_url: '',
  alias: [],
  product_keywords: [],
  product_content: '',
}

export function ProductsSection({
  brandId,
  config,
  matrix,
}: {
  brandId: string
  config: BrandConfigData
  matrix: QuestionMatrix
}) {
  const { state, loading, isConfigured } = config
  const dialog = useOpening<UiProduct>()
  const deletion = useOpening<UiProduct>()
  const toDelete = deletion.subject

  function edit(product: UiProduct) {
    const { product_id } = product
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
            onClick={() => edit(NEW_PRODUCT)}
          />
        )
      }
    >
      {!state && <PlaceholderCard />}
      {state?.products.length === 0 && <EmptyBox>{t('bc.noProductData')}</EmptyBox>}
      {state?.products.map(product => (
        <Card key={product.product_id}>
          <div className="flex gap-2 py-3.5">
            <Identity
              name={product.product_name}
              industry={product.industry}
              aliases={product.alias}
              website={product.product_website_url}
            />
            {!isConfigured && (
              <CardActions onEdit={() => edit(product)} onDelete={() => deletion.show(product)} />
            )}
          </div>
          {(product.product_content || product.product_keywords.length > 0) && (
            <Details description={product.product_content}>
              <Tags tags={product.product_keywords} />
            </Details>
          )}
          <QuestionList matrix={matrix} productId={product.product_id} isConfigured={isConfigured} />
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
          description={t('bc.deleteProductConfirm', { name: toDelete.product_name })}
          onConfirm={() => config.deleteProduct(toDelete).finally(deletion.close)}
          onCancel={deletion.close}
        />
      )}
    </Section>
  )
}
