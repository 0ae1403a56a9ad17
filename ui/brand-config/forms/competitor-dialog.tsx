import { Field, Input } from '../../kit/field'
import { text } from '../../texts'
import { MAX_LENGTH } from '../limits'
import type { UiCompetitor } from '../records'
import { actionType } from '../usage'
import { checkCompetitor } from './checks'
import { FormDialog } from './form-dialog'
import { TagInput } from './tag-input'
import { type FormDialogProps, useForm } from './use-form'

const t = text('workspace')

export function CompetitorDialog({
  competitor,
  ...props
}: FormDialogProps<UiCompetitor> & { competitor: UiCompetitor }) {
  const { id: competitor_id } = competitor
  const { errorOf, bindText, bindTags, frame } = useForm({
    ...props,
    opened: competitor,
    check: checkCompetitor,
    usage: { target: 'competitor', action_type: actionType(competitor_id), competitor_id },
  })
  return (
    <FormDialog
      {...frame}
      title={t(competitor_id ? 'bc.editCompetitor' : 'bc.addCompetitor')}
      screenName={
        competitor_id ? 'brand_config_edit_competitor_dialog' : 'brand_config_add_competitor_dialog'
      }
    >
      <Field required label={t('bc.competitorTable.name')} error={errorOf('name')}>
        <Input
          {...bindText('name')}
          placeholder={t('bc.competitorTable.namePlaceholder')}
          maxLength={MAX_LENGTH.COMPETITOR_NAME}
        />
      </Field>
      <Field label={t('bc.competitorTable.website')} error={errorOf('website_url')}>
        <Input
          {...bindText('website_url')}
          placeholder={t('bc.competitorTable.websitePlaceholder')}
          maxLength={MAX_LENGTH.BRAND_WEBSITE}
        />
      </Field>
      <Field label={t('bc.competitorTable.relatedProducts')}>
        <TagInput
          {...bindTags('related_products')}
          placeholder={t('bc.competitorTable.relatedProductsTagPlaceholder')}
          maxLength={MAX_LENGTH.COMPETITOR_ALIAS}
        />
      </Field>
    </FormDialog>
  )
}
