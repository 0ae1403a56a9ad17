import { CaseSensitive, Clock, File, FileText, Pencil, Plus, Search, Send, Trash2, X } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { toast } from 'sonner'
import '../styles.css'
import { Badge, type Tone } from './badge'
import { Button, type ButtonProps } from './button'
import { ChartLegend, ChartTooltip } from './chart-notes'
import { Checkbox } from './checkbox'
import { ConfirmDialog } from './confirm-dialog'
import { Field, Input } from './field'
import { IconButton } from './icon-button'
import { Menu, MenuContent, MenuItem, MenuTrigger } from './menu'
import { MetricCard } from './metric-card'
import { Pagination } from './pagination'
import { EmptyState, ErrorState, SkeletonRows } from './placeholders'
import { Segmented } from './segmented'
import { Select } from './select'
import { Switch } from './switch'
import { Tab, Tabs, TabsList } from './tabs'
import { Toaster } from './toaster'
import { TooltipProvider } from './tooltip'

/** Lets attributes such as `data-shown="hover"` display a state without using the pointer. */
function showStates() {
  for (const style of document.querySelectorAll('style'))
    style.textContent = style
      .textContent!.replaceAll('(hover: hover)', 'all')
      .replace(/(?<!\\):(hover|active|focus-visible)\b/g, ':is(:$1, [data-shown~="$1"])')
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h2 className="mb-1.5 text-heading">{title}</h2>
    {children}
  </section>
)

const variants: [ButtonProps['variant'], string][] = [
  ['default', '主要'],
  ['outline', '描边'],
  ['secondary', '次要'],
  ['ghost', '幽灵'],
  ['destructive', '危险'],
  ['link', '链接'],
]

const Buttons = () => (
  <Section title="按钮">
    <div className="grid grid-cols-[56px_repeat(5,81px)_1fr] items-center justify-items-start gap-y-[9px] text-body-sm text-muted-foreground">
      {['', '常态', '悬停', '按下', '键盘聚焦', '停用', '忙碌'].map(state => (
        <span key={state}>{state}</span>
      ))}
      {variants.map(([variant, name]) => (
        <div key={variant} className="contents">
          <span>{name}</span>
          <Button variant={variant}>保存</Button>
          <Button variant={variant} data-shown="hover">
            保存
          </Button>
          <Button variant={variant} data-shown="hover active">
            保存
          </Button>
          <Button variant={variant} data-shown="focus-visible">
            保存
          </Button>
          <Button variant={variant} disabled>
            保存
          </Button>
          <Button variant={variant} busy>
            保存中
          </Button>
        </div>
      ))}
    </div>
    <div className="mt-1 flex items-end gap-2.5 text-center text-body-sm text-muted-foreground">
      {(
        [
          [24, 'xs', '小'],
          [32, 'sm', '筛选'],
          [36, 'default', '保存'],
          [40, 'lg', '继续'],
          [24, 'icon-xs', <X key="icon" />],
          [32, 'icon-sm', <Pencil key="icon" />],
          [36, 'icon', <Plus key="icon" />],
          [40, 'icon-lg', <Search key="icon" />],
          [44, 'icon-md', <Send key="icon" />],
        ] as const
      ).map(([height, size, content]) => (
        <div key={size}>
          <Button variant="outline" size={size} aria-label={size}>
            {content}
          </Button>
          <p className="mt-1">{height}</p>
        </div>
      ))}
    </div>
  </Section>
)

const Fields = () => (
  <Section title="输入框">
    <div className="grid grid-cols-2 gap-x-4 gap-y-2">
      <Field label="任务名称" hint="空着时给一个例子">
        <Input placeholder="例如：每周一提问" />
      </Field>
      <Field label="任务名称" hint="正在输入">
        <Input defaultValue="每周一提问" data-shown="focus-visible" />
      </Field>
      <Field label="超时时间（分钟）" error="超时时间必须在 1 到 720 分钟之间">
        <Input defaultValue="800" />
      </Field>
      <Field label="任务名称" hint="系统内置任务不可改名">
        <Input defaultValue="AI 平台问答跟踪" disabled />
      </Field>
    </div>
  </Section>
)

const Choices = () => (
  <Section title="勾选与开关">
    <div className="flex items-center gap-3.5 text-body-sm text-muted-foreground">
      勾选
      <Checkbox aria-label="关" />
      <Checkbox aria-label="开" defaultChecked />
      <Checkbox aria-label="聚焦" defaultChecked data-shown="focus-visible" />
      <Checkbox aria-label="停用" disabled />
      <Checkbox aria-label="停用，开" disabled defaultChecked />
      <span className="ml-6">开关</span>
      <Switch aria-label="关" />
      <Switch aria-label="开" defaultChecked />
      <Switch aria-label="聚焦" defaultChecked data-shown="focus-visible" />
      <Switch aria-label="停用" disabled defaultChecked />
    </div>
  </Section>
)

const Layers = () => {
  const [asking, setAsking] = useState(false)
  return (
    <div className="grid grid-cols-2">
      <Section title="菜单">
        <Menu defaultOpen modal={false}>
          <MenuTrigger render={<Button variant="outline">导出</Button>} />
          <MenuContent>
            <MenuItem data-highlighted="">
              <FileText />
              Markdown (.md)
            </MenuItem>
            <MenuItem>
              <CaseSensitive />
              Word (.docx)
            </MenuItem>
            <MenuItem>
              <File />
              PDF (.pdf)
            </MenuItem>
          </MenuContent>
        </Menu>
      </Section>
      <Section title="停用时，悬停说明原因">
        <div className="flex gap-2">
          <IconButton variant="outline" label="删除任务" disabled disabledReason="系统内置任务不可删除">
            <Trash2 />
          </IconButton>
          <Button variant="destructive" onClick={() => setAsking(true)}>
            删除问题
          </Button>
          <ConfirmDialog
            open={asking}
            variant="destructive"
            title="删除问题"
            description="确定要删除该问题吗？此操作无法撤销。"
            confirmLabel="删除"
            onConfirm={() => setAsking(false)}
            onCancel={() => setAsking(false)}
          />
        </div>
      </Section>
    </div>
  )
}

const Badges = () => (
  <Section title="标签">
    <div className="flex gap-1.5">
      {(
        [
          ['neutral', '待分析'],
          ['warning', '审核中'],
          ['info', '发布中'],
          ['success', '已发布'],
          ['destructive', '已拒绝'],
          ['primary', '推荐'],
        ] satisfies [Tone, string][]
      ).map(([tone, name]) => (
        <Badge key={tone} tone={tone}>
          {name}
        </Badge>
      ))}
    </div>
  </Section>
)

const Ranges = () => {
  const [days, setDays] = useState(7)
  const [platform, setPlatform] = useState('all')
  return (
    <Section title="范围与选项">
      <div className="flex gap-3">
        <Segmented
          aria-label="时间范围"
          value={days}
          onValueChange={setDays}
          options={[
            { value: 7, label: '近 7 天' },
            { value: 15, label: '近 15 天' },
          ]}
        />
        <Select
          aria-label="平台"
          className="w-29"
          value={platform}
          onValueChange={setPlatform}
          options={[
            { value: 'all', label: '全部平台' },
            { value: 'deepseek', label: 'DeepSeek' },
            { value: 'doubao', label: '豆包' },
          ]}
        />
      </div>
      <Tabs defaultValue="mentioned" className="mt-3">
        <TabsList>
          <Tab value="mentioned">提及记录</Tab>
          <Tab value="unmentioned">未提及记录</Tab>
        </TabsList>
      </Tabs>
    </Section>
  )
}

const Metrics = () => {
  const [chosen, setChosen] = useState('rate')
  return (
    <Section title="指标卡：常态、选中、加载">
      <div className="grid grid-cols-3 gap-2.5">
        <MetricCard
          value="593"
          label="品牌提及数"
          selected={chosen === 'count'}
          onSelect={() => setChosen('count')}
        />
        <MetricCard
          value="46.2%"
          label="品牌提及率"
          selected={chosen === 'rate'}
          onSelect={() => setChosen('rate')}
        />
        <MetricCard value="" label="首位推荐率" loading />
      </div>
    </Section>
  )
}

const Pages = () => {
  const [page, setPage] = useState(4)
  return (
    <Section title="分页">
      <Pagination current={page} total={200} pageSize={10} onChange={setPage} />
    </Section>
  )
}

const Charts = () => (
  <Section title="图表的提示与图例">
    <div className="flex items-center justify-between">
      <ChartTooltip
        title="12月 24"
        entries={[
          { name: 'DeepSeek', color: 'var(--color-chart-1)', value: '7.8' },
          { name: '豆包', color: 'var(--color-chart-2)', value: '8.6' },
        ]}
      />
      <ChartLegend
        shape="square"
        entries={[
          { name: '正面', color: 'var(--color-chart-3)' },
          { name: '中性', color: 'var(--color-muted-foreground)' },
          { name: '负面', color: 'var(--color-chart-2)' },
        ]}
      />
    </div>
  </Section>
)

const Loading = () => (
  <Section title="加载：先画出骨架">
    <SkeletonRows className="rounded-card border border-border p-4" />
  </Section>
)

const Outcomes = () => (
  <>
    <Section title="空：给出下一步">
      <EmptyState
        className="rounded-card border border-border"
        icon={<Clock />}
        title="暂无定时任务"
        hint="创建任务来自动执行工作流"
        action={
          <Button size="sm">
            <Plus />
            创建首个任务
          </Button>
        }
      />
    </Section>
    <Section title="出错：给出办法">
      <ErrorState
        className="rounded-card border border-border"
        title="获取媒体列表失败"
        hint="网络异常，加载失败"
        onRetry={() => {}}
      />
    </Section>
  </>
)

function Gallery() {
  const [dark, setDark] = useState(location.hash === '#dark')
  useEffect(() => {
    document.documentElement.className = dark ? 'dark' : 'light'
  }, [dark])
  useEffect(() => {
    showStates()
    toast.loading('正在刷新目录树与索引...', { duration: Number.POSITIVE_INFINITY })
    toast.error('【都市家居周刊】发布失败', {
      description: '原因：媒体已退稿（款项将自动原路退回）',
      action: { label: '查看详情', onClick: () => {} },
      duration: Number.POSITIVE_INFINITY,
    })
    toast.success('已导出到 /文稿/小学生台灯怎么选.pdf', { duration: Number.POSITIVE_INFINITY })
  }, [])
  return (
    <TooltipProvider>
      <div className="h-full overflow-auto bg-card">
        <div className="flex w-max gap-9 px-8 py-6 *:flex *:flex-col *:gap-4">
          <div className="w-137">
            <Buttons />
            <Fields />
            <Choices />
            <Layers />
          </div>
          <div className="w-93">
            <Badges />
            <Ranges />
            <Metrics />
            <Pages />
            <Charts />
            <Loading />
          </div>
          <div className="w-96">
            <Button variant="outline" size="sm" className="self-end" onClick={() => setDark(!dark)}>
              {dark ? '浅色模式' : '深色模式'}
            </Button>
            <section className="h-57">
              <h2 className="text-heading">通知</h2>
            </section>
            <Outcomes />
          </div>
        </div>
      </div>
      <Toaster visibleToasts={3} position="top-right" offset={{ top: 92, right: 32 }} />
    </TooltipProvider>
  )
}

createRoot(document.getElementById('root')!).render(<Gallery />)
