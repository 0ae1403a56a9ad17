import { LogoPicker } from '../../brands/logo-picker'
import { Field, Input, Textarea } from '../../kit/field'
import { text } from '../../texts'
import { MAX_LENGTH } from '../limits'
import type { BrandBasicInfo } from '../records'
import { checkBasicInfo } from './checks'
import { FormDialog } from './form-dialog'
import { IndustryPicker } from './industry-picker'
import { TagInput } from './tag-input'
import { type FormDialogProps, useForm } from './use-form'

const t = text('workspace')

export function BrandBasicInfoDialog({
  basicInfo,
  ...props
}: FormDialogProps<BrandBasicInfo> & { basicInfo: BrandBasicInfo }) {
  const { values, set, errorOf, bindText, bindTags, frame } = useForm({
    ...props,
    opened: basicInfo,
    check: checkBasicInfo,
    usage: { target: 'basic_info', action_type: 'update' },
  })
  return (
    <FormDialog
      {...frame}
      title={t('bc.editBrandConfig')}
      saveLabel={t('bc.save')}
      screenName="brand_config_basic_info_dialog"
      className="max-w-200"
    >
      <div className="grid gap-x-8 gap-y-4 md:grid-cols-2">
        <div className="flex min-w-0 flex-col gap-4">
          <div className="flex gap-4">
            <LogoPicker
              logo={values.logo_data}
              label={t(values.logo_data ? 'bc.brandLogoReplace' : 'bc.brandLogoUpload')}
              className="size-18"
              onChange={logo => set('logo_data', logo)}
            />
            <Field required label={t('bc.brandName')} error={errorOf('name')} className="flex-1">
              <Input
                {...bindText('name')}
                placeholder={t('bc.brandNamePlaceholder')}
                maxLength={MAX_LENGTH.BRAND_NAME}
              />
            </Field>
          </div>
          <Field label={t('bc.brandIndustry')}>
            <IndustryPicker
              value={values.industry}
              onChange={industry => set('industry', industry)}
              placeholder={t('bc.brandIndustryPlaceholder')}
              usage={{ type: 'brand' }}
            />
          </Field>
          <Field label={t('bc.brandWebsite')} error={errorOf('website_urls_string')}>
            <Input
              {...bindText('website_urls_string')}
              placeholder={t('bc.brandWebsitePlaceholder')}
              maxLength={MAX_LENGTH.BRAND_WEBSITE}
            />
          </Field>
          <Field label={t('bc.brandAlias')} error={errorOf('aliases')}>
            <TagInput
              {...bindTags('aliases')}
              placeholder={t('bc.brandAliasTagPlaceholder')}
              maxLength={MAX_LENGTH.ALIAS}
            />
          </Field>
        </div>
        <div className="flex min-w-0 flex-col gap-4">
          <Field required label={t('bc.brandKeywords')} error={errorOf('keywords')}>
            <TagInput
              {...bindTags('keywords')}
              placeholder={t('bc.brandKeywordsTagPlaceholder')}
              maxLength={MAX_LENGTH.KEYWORD}
            />
          </Field>
          <Field label={t('bc.brandDescription')} className="relative flex-1">
            <span className="absolute top-0 right-0 text-caption text-muted-foreground">
              {values.description.length}/{MAX_LENGTH.BRAND_DESCRIPTION}
            </span>
            <Textarea
              {...bindText('description')}
              className="flex-1"
              placeholder={t('bc.brandDescriptionPlaceholder')}
              maxLength={MAX_LENGTH.BRAND_DESCRIPTION}
            />
          </Field>
        </div>
      </div>
    </FormDialog>
  )
}
