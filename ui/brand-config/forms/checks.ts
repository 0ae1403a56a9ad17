import { validateAndGetUrl } from '../../brands/web-address'
import { text } from '../../texts'
import type { BrandBasicInfo, UiCompetitor, UiProduct } from '../records'

const t = text('workspace')

export interface Problem<Values> {
  field: keyof Values
  /** The field's name in usage events. */
  flag: string
  message: string
}

export interface Checked<Values> {
  /** The most important first. */
  problems: Problem<Values>[]
  /** The values to save if there is no problem. */
  values: Values
}

type Rule<Values> = [failed: boolean, field: keyof Values, flag: string, message: string]

const checked = <Values>(values: Values, rules: Rule<NoInfer<Values>>[]): Checked<Values> => ({
  values,
  problems: rules.filter(([failed]) => failed).map(([, field, flag, message]) => ({ field, flag, message })),
})

/** Returns the address with its scheme. A text that is no address stays, so that removing it counts as a change. */
const formatWebsite = (typed: string) => validateAndGetUrl(typed).formattedUrl ?? typed.trim()
const isNoWebsite = (website: string) => !!website && !validateAndGetUrl(website).isValid

export function checkBasicInfo(info: BrandBasicInfo): Checked<BrandBasicInfo> {
  const name = info.name.trim()
  const websites = info.website_urls_string
    .split(/[,，\r\n]/)
    .map(formatWebsite)
    .filter(Boolean)
  return checked({ ...info, website_urls: websites }, [
    [!name, 'name', 'brand_name', t('bc.brandNameError')],
    [websites.some(isNoWebsite), 'website_urls_string', 'website_urls_string', t('bc.websitUrlError')],
    [info.keywords.length === 0, 'keywords', 'brand_keywords_string', t('bc.brandKeywordsError')],
    [
      !!name && info.aliases.includes(name),
      'aliases',
      'alias_string',
      t('bc.brandAliasSameAsBrandNameError'),
    ],
  ])
}

export function checkProduct(product: UiProduct): Checked<UiProduct> {
  const values = {
    ...product,
    name: product.name.trim(),
    website_url: formatWebsite(product.website_url),
    description: product.description.trim(),
  }
  return checked(values, [
    [!values.name, 'name', 'name', t('bc.productNameError')],
    [isNoWebsite(values.website_url), 'website_url', 'websiteUrl', t('bc.websitUrlError')],
    [values.keywords.length === 0, 'keywords', 'keywords', t('bc.productKeywordsError')],
    [!values.description, 'description', 'description', t('bc.productDescriptionError')],
  ])
}

export function checkCompetitor(competitor: UiCompetitor): Checked<UiCompetitor> {
  const values = {
    ...competitor,
    name: competitor.name.trim(),
    website_url: formatWebsite(competitor.website_url),
  }
  return checked(values, [
    [!values.name, 'name', 'name', t('bc.competitorTable.nameError')],
    [isNoWebsite(values.website_url), 'website_url', 'websiteUrl', t('bc.competitorTable.websiteError')],
  ])
}
