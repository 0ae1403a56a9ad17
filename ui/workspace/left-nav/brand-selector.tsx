import { useQuery } from '@tanstack/react-query'
import { Check, ChevronDown, Plus, Search, Trash2 } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import type { Brand } from '../../../common/schemas/brands'
import { BrandLogo } from '../../brands/brand-logo'
import { brandsApi } from '../../brands/brands-api'
import { cn } from '../../kit/cn'
import { Input } from '../../kit/field'
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover'
import { text } from '../../texts'
import { tracker } from '../../usage/tracker'
import { useBrandLogo } from '../use-brand'
import type { WorkspaceActions } from '../workspace-actions'
import { RowAction, RowActions, rowStyles } from './row'

const t = text('common')

const MAX_BRANDS_WITHOUT_SEARCH = 5

/** Shows the current brand and opens the menu from which brands are switched, created and deleted. */
export function BrandSelector({
  current,
  disabled,
  actions,
}: {
  current: Brand
  disabled: boolean
  actions: WorkspaceActions
}) {
  const [isOpen, setIsOpen] = useState(false)
  const [search, setSearch] = useState('')
  const {
    data: brands = [],
    isPending,
    refetch,
  } = useQuery({ queryKey: ['brands'], queryFn: brandsApi.list })
  const hasSearch = brands.length > MAX_BRANDS_WITHOUT_SEARCH
  const filter = hasSearch && search.trim() ? search.toLowerCase() : ''
  const shown = brands.filter(({ name }) => name.toLowerCase().includes(filter))

  function select({ id }: Brand) {
    setIsOpen(false)
    if (id === current.id) return
    tracker.track('workspace_brand_switch', { from_brand_id: current.id, to_brand_id: id })
    void actions.switchBrand(id)
  }

  function create() {
    setIsOpen(false)
    tracker.track('workspace_brand_create_click')
    void actions.createBrand()
  }

  function remove({ id, name }: Brand) {
    setIsOpen(false)
    void actions.deleteBrand(id, name)
  }

  return (
    <Popover
      open={isOpen && !disabled}
      onOpenChange={open => {
        setIsOpen(open)
        if (open) void refetch()
      }}
    >
      <h1 className="flex">
        <PopoverTrigger
          render={
            <button
              type="button"
              disabled={disabled}
              className={cn(rowStyles, 'h-12 w-auto max-w-full gap-2.5')}
            >
              <Logo brand={current} />
              <span title={current.name} className="truncate text-heading text-foreground">
                {current.name}
              </span>
              <ChevronDown aria-hidden />
            </button>
          }
        />
      </h1>
      <PopoverContent aria-label={t('brandSelectorMenu')} onKeyDown={moveFocus} className="w-64 p-1">
        {hasSearch && (
          <div className="relative m-1">
            <Search aria-hidden className="absolute top-2.25 left-2.5 size-3.5 text-muted-foreground" />
            <Input
              data-stop
              aria-label={t('searchBrandPlaceholder')}
              placeholder={t('searchBrandPlaceholder')}
              value={search}
              onChange={event => setSearch(event.target.value)}
              className="h-8 pl-8 text-body-sm"
            />
          </div>
        )}
        <ul aria-live="polite" aria-busy={isPending} className="max-h-60 overflow-y-auto">
          {shown.map(brand => (
            <li key={brand.id} className="group relative">
              <button
                type="button"
                data-stop
                aria-pressed={brand.id === current.id}
                onClick={() => select(brand)}
                className={cn(rowStyles, 'h-10 pr-8 text-foreground aria-pressed:bg-primary-soft')}
              >
                <Logo brand={brand} className="size-5 rounded-chip text-count" />
                <span title={brand.name} className="truncate">
                  {brand.name}
                </span>
                {brand.id === current.id && (
                  <Check
                    aria-hidden
                    className="absolute right-2.5 text-primary group-hover:hidden group-has-focus-visible:hidden"
                  />
                )}
              </button>
              <RowActions>
                <RowAction icon={Trash2} label={t('delete')} destructive onClick={() => remove(brand)} />
              </RowActions>
            </li>
          ))}
          {shown.length === 0 && (
            <li className="p-2.5 text-muted-foreground">
              {t(isPending ? 'loadingBrands' : filter ? 'noBrandFound' : 'noBrands')}
            </li>
          )}
        </ul>
        <hr className="-mx-1 my-1 border-border" />
        <button type="button" data-stop onClick={create} className={cn(rowStyles, 'h-9 text-foreground')}>
          <Plus aria-hidden className="mx-0.75" />
          {t('createBrand')}
        </button>
      </PopoverContent>
    </Popover>
  )
}

const Logo = ({ brand, className }: { brand: Brand; className?: string }) => (
  <BrandLogo name={brand.name} logo={useBrandLogo(brand)} className={className} />
)

/** Lets the up and down arrows move through the menu. */
function moveFocus(event: KeyboardEvent) {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key]
  if (!step || event.nativeEvent.isComposing) return
  event.preventDefault()
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-stop]')]
  stops.at((stops.indexOf(event.target as HTMLElement) + step) % stops.length)!.focus()
}
