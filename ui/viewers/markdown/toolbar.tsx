import { redoDepth, undoDepth } from '@tiptap/pm/history'
import type { Command, EditorState } from '@tiptap/pm/state'
import { Heading, Link, type LucideIcon } from 'lucide-react'
import { type ComponentProps, Fragment, memo } from 'react'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../kit/menu'
import { Hint } from '../../kit/tooltip'
import { findActiveFormats } from './commands'
import { formatShortcut, headingLevels, LINK_SHORTCUT, toolbarGroups } from './toolbar-items'

/** Lists what the toolbar shows as pressed or possible. A text, so that React redraws only after real changes. */
export function describeFormats(state: EditorState) {
  const { $from } = state.selection
  const level = $from.parent.attrs.level ? `heading-${$from.parent.attrs.level}` : ''
  const steps = [undoDepth(state) && 'undo', redoDepth(state) && 'redo']
  return [...findActiveFormats(state), level, ...steps].filter(Boolean).join(' ')
}

const ToolbarButton = ({
  label,
  shortcut,
  icon: Icon,
  isActive,
  ...props
}: ComponentProps<typeof Button> & {
  label: string
  shortcut?: string
  icon: LucideIcon
  isActive?: boolean
}) => (
  <Hint text={shortcut ? `${label} (${formatShortcut(shortcut)})` : label} side="bottom">
    <Button
      variant="ghost"
      aria-label={label}
      aria-pressed={isActive}
      // The selection and the focus stay in the text.
      onMouseDown={event => event.preventDefault()}
      className={cn(
        'size-7 rounded-chip text-secondary-foreground hover:text-primary [&_svg]:size-4',
        isActive && 'bg-primary-soft text-primary',
      )}
      {...props}
    >
      <Icon />
    </Button>
  </Hint>
)

export const Toolbar = memo(function Toolbar({
  formats,
  run,
  onLink,
}: {
  /** What `describeFormats` has returned. */
  formats: string
  run(command: Command): void
  onLink?(): void
}) {
  const active = new Set(formats.split(' '))
  const link = (
    <ToolbarButton
      label="链接"
      shortcut={LINK_SHORTCUT}
      icon={Link}
      isActive={active.has('link')}
      data-type="link"
      onClick={onLink}
    />
  )
  return (
    <div
      role="toolbar"
      aria-label="格式"
      className="flex shrink-0 flex-wrap items-center justify-center border-b border-border px-2 py-[5px]"
    >
      {/* Not modal, so that a click into the text moves the caret, and typing can go on while the menu fades out. */}
      <Menu modal={false}>
        <MenuTrigger
          render={
            <ToolbarButton
              label="标题"
              icon={Heading}
              isActive={active.has('heading')}
              data-type="headings"
            />
          }
        />
        <MenuContent
          onCloseAutoFocus={event => {
            event.preventDefault()
            // The open menu held the focus. Return it to the text, unless the user has clicked somewhere else.
            if (document.activeElement === document.body) run(() => false)
          }}
        >
          {headingLevels.map(({ level, label, shortcut, command }) => (
            <MenuItem
              key={level}
              className={cn(active.has(`heading-${level}`) && 'text-primary')}
              // The second click of a double click would take the heading away again.
              onClick={event => event.detail > 1 && event.preventDefault()}
              onSelect={() => run(command)}
            >
              {label}
              <span className="ml-auto pl-4 text-caption text-muted-foreground">
                {formatShortcut(shortcut)}
              </span>
            </MenuItem>
          ))}
        </MenuContent>
      </Menu>
      {toolbarGroups.map((group, index) => (
        <Fragment key={group[0].name}>
          {index > 0 && <span aria-hidden className="mx-1.5 h-4 border-l border-border" />}
          {group.map(({ name, label, shortcut, icon, command, format }) => (
            <ToolbarButton
              key={name}
              {...{ label, shortcut, icon }}
              isActive={format ? active.has(format) : undefined}
              disabled={(name === 'undo' || name === 'redo') && !active.has(name)}
              data-type={name}
              onClick={() => run(command)}
            />
          ))}
          {index === 2 && link}
        </Fragment>
      ))}
    </div>
  )
})
