import { useQuery } from '@tanstack/react-query'
import { STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS } from '../../../common/industries'
import { Button } from '../../kit/button'
import { mediaDeliveryApi } from '../../publishing/media/media-delivery-api'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { MAX_LENGTH } from '../limits'
import { Combobox } from './combobox'

const t = text('workspace')

/** Returns the labels of the service's dictionary, or the built-in ones while that is missing or empty. */
function useIndustryOptions() {
  const { data } = useQuery({
    queryKey: ['industry-options'],
    queryFn: async () => (await mediaDeliveryApi.getIndustries()).brand_industry_options,
  })
  return (data?.length ? data : STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS).map(option => option.label)
}

export function IndustryPicker({
  value,
  onChange,
  placeholder,
  inheritable,
  usage,
}: {
  value: string
  onChange(industry: string): void
  placeholder: string
  /** The brand's industry, which a link beside the label offers to a product. */
  inheritable?: string
  usage: { type: 'brand' | 'product'; brand_id?: string }
}) {
  const options = useIndustryOptions()
  const reportPick = (industry: string) =>
    tracker.track('brand_config_industry_select', {
      ...usage,
      is_custom: !options.includes(industry),
      industry_value: industry,
    })

  return (
    <div className="relative">
      {inheritable && (
        <Button
          // Removing the focused link would make the dialog take the focus, and Tab begin again with its first control.
          hidden={inheritable === value}
          variant="link"
          size="xs"
          className="absolute right-0 bottom-full max-w-3/4 font-normal"
          onClick={() => {
            onChange(inheritable)
            reportPick(inheritable)
          }}
        >
          <span className="truncate">
            {t('bc.inheritBrandIndustry')} ({inheritable})
          </span>
        </Button>
      )}
      <Combobox
        value={value}
        onChange={onChange}
        onSelect={reportPick}
        options={options}
        placeholder={placeholder}
        maxLength={MAX_LENGTH.INDUSTRY}
      />
    </div>
  )
}
