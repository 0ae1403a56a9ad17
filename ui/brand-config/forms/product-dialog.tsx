import { Field, Input, Textarea } from '../../kit/field'
import { text } from '../../texts'
import { MAX_LENGTH } from '../limits'
import type { UiProduct } from '../records'
import { actionType } from '../usage'
import { checkProduct } from './checks'
import { FormDialog } from './form-dialog'
import { IndustryPicker } from './industry-picker'
import { TagInput } from './tag-input'
import { type FormDialogProps, useForm } from './use-form'

const t = text('workspace')

export function ProductDialog({
  product,
  brandIndustry,
  ...props
}: FormDialogProps<UiProduct> & { product: UiProduct; brandIndustry: string }) {
  const { id: product_id } = product
  const { values, set, errorOf, bindText, bindTags, frame } = useForm({
    ...props,
    opened: product,
    check: checkProduct,
    usage: { target: 'product', action_type: actionType(product_id), product_id },
  })
  return (
    <FormDialog
      {...frame}
      title={t(product_id ? 'bc.editProduct' : 'bc.addProduct')}
      screenName={product_id ? 'brand_config_edit_product_dialog' : 'brand_config_add_product_dialog'}
    >
      <Field required label={t('bc.productName')} error={errorOf('name')}>
        <Input
          {...bindText('name')}
          placeholder={t('bc.productNamePlaceholder')}
          maxLength={MAX_LENGTH.PRODUCT_NAME}
        />
      </Field>
      <Field label={t('bc.productIndustry')}>
        <IndustryPicker
          value={values.industry}
          onChange={industry => set('industry', industry)}
          placeholder={t('bc.productIndustryPlaceholder')}
          inheritable={brandIndustry}
          usage={{ type: 'product', brand_id: props.brandId }}
        />
      </Field>
      <Field label={t('bc.productWebsite')} error={errorOf('website_url')}>
        <Input
          {...bindText('website_url')}
          placeholder={t('bc.productWebsitePlaceholder')}
          maxLength={MAX_LENGTH.BRAND_WEBSITE}
        />
      </Field>
      <Field label={t('bc.productAlias')}>
        <TagInput
          {...bindTags('aliases')}
          placeholder={t('bc.productAliasTagPlaceholder')}
          maxLength={MAX_LENGTH.ALIAS}
        />
      </Field>
      <Field required label={t('bc.productKeywords')} error={errorOf('keywords')}>
        <TagInput
          {...bindTags('keywords')}
          placeholder={t('bc.productKeywordsTagPlaceholder')}
          maxLength={MAX_LENGTH.KEYWORD}
        />
      </Field>
      <Field
        required
        label={t('bc.productDescription')}
        error={errorOf('description')}
        hint={`${values.description.length}/${MAX_LENGTH.PRODUCT_DESCRIPTION}`}
      >
        <Textarea
          {...bindText('description')}
          rows={3}
          placeholder={t('bc.productDescriptionPlaceholder')}
          maxLength={MAX_LENGTH.PRODUCT_DESCRIPTION}
        />
      </Field>
    </FormDialog>
  )
}
