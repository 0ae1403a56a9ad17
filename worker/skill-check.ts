// Finds the places where a skill file names something that the application does not have. Used by `npm run check`.
import { readdirSync, readFileSync } from 'node:fs'
import { join, posix, sep } from 'node:path'
import { z } from 'zod'
import { WRITE_DOMAINS } from '../common/agent/domain-methods'
import { listDomains, recordDomains } from '../common/agent/sync-data'
import { DomainRequests } from './domain-requests'
import { skillVariables } from './files/skill-variables'
import { createAgentTools } from './tools'

/** The texts of the skills and their references, by path, such as "web-scraper/SKILL.md". */
type SkillFiles = Record<string, string>

export const readSkillFiles = (folder: string): SkillFiles =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .filter(path => path.endsWith('.md'))
      .map(path => [
        path.replaceAll(sep, '/'),
        readFileSync(join(folder, path), 'utf8').replaceAll('\r', ''),
      ]),
  )

/** Returns the example calls of a text. A skill writes them as inline code: `tool_name({"argument": 1})`. */
export const exampleCalls = (text: string) =>
  [...text.matchAll(/`(\w+)\(([^`\n]*)\)`/g)].map(([, name, args]) => ({ name, args }))

export const codeBlocks = (text: string, language: string) =>
  [...text.matchAll(new RegExp(`^\`\`\`${language}\n([^]*?)\n\`\`\`$`, 'gm'))].map(([, code]) => code)

const text = z.string()

/** The tools of the agent library are repeated here, because loading it would double the time of the check. */
const TOOLS: Record<string, z.ZodType> = {
  ls: z.object({ path: text }),
  glob: z.object({ pattern: text, path: text.optional() }),
  read_file: z.object({ file_path: text, limit: z.int().optional() }),
  write_file: z.object({ file_path: text.regex(/^\/knowledge\/[a-z]+\/[^/]+$/), content: text }),
  edit_file: z.object({ file_path: text, old_string: text, new_string: text }),
  write_todos: z.object({ todos: z.array(z.unknown()) }),
  task: z.object({ subagent_type: z.literal('general-purpose'), description: text.regex(/^# .{1,10}\n/) }),
  ...Object.fromEntries(createAgentTools(new DomainRequests(() => {})).map(tool => [tool.name, tool.schema])),
}

const SYNC_FORMS: Record<string, z.ZodType> = {
  ...recordDomains,
  ...Object.fromEntries(
    Object.entries(listDomains).map(([domain, { member, item }]) => [
      domain,
      z.object({ [member]: z.array(item) }),
    ]),
  ),
}

/** Accepts only a small part of YAML: the agent silently leaves out a skill whose front matter it cannot parse. */
const FRONT_MATTER =
  /^---\nname: (?<name>.+)\ndescription: (?:"(?<quoted>[^"\\\n]+)"|>-(?<folded>(?:\n {2}\S.*)+))\nmetadata:\n {2}category: "(?<category>.+)"\n {2}depends_on: "(?<depends_on>.*)"\n {2}produces: "(?<produces>.*)"\n {2}triggers: "(?<triggers>.*)"\n---\n/

const commaList = (item: z.ZodType<string, string>) =>
  text.transform(list => list.split(',').filter(Boolean)).pipe(z.array(item))

const frontMatterForm = (folder: string, skills: string[]) =>
  z.object({
    name: text
      .max(64)
      .regex(/^[a-z0-9]+(-[a-z0-9]+)*$/)
      .pipe(z.literal(folder)),
    description: text.max(1024),
    category: z.enum([
      'orchestrator',
      'profiler',
      'tool',
      'engine',
      'resolver',
      'convention',
      'search',
      'guide',
    ]),
    depends_on: commaList(z.enum(skills)),
    produces: commaList(
      text.regex(new RegExp(`^(/knowledge/[a-z]+/[^/]+|db:(search_results|${WRITE_DOMAINS.join('|')}))$`)),
    ),
    triggers: z.enum([
      '',
      'brand-initialization',
      'data-sync',
      'content-generation',
      'opportunity-resolution',
      'batch-search',
      'product-usage-inquiry',
    ]),
  })

/** `sources` is the code that defines the arguments, domains and reply fields which a skill may name. */
export function findSkillFaults(files: SkillFiles, sources: string): string[] {
  const skills = [...new Set(Object.keys(files).map(path => path.split('/')[0]))]
  const jsonExamples = Object.values(files).flatMap(content => codeBlocks(content, 'json'))
  const libraryArguments = Object.values(TOOLS).flatMap(form => Object.keys(Object(form).shape))
  const words = [sources, ...jsonExamples].join(' ').match(/\w+/g) ?? []
  const variables = skillVariables()
  const names = new Set([...skills, ...Object.keys(TOOLS), ...libraryArguments, ...words])

  return [
    ...skills.flatMap(skill =>
      frontMatterFaults(files[`${skill}/SKILL.md`] ?? '', skill, skills).map(
        fault => `${skill}/SKILL.md: ${fault}`,
      ),
    ),
    ...Object.entries(files).flatMap(([path, content]) =>
      [
        ...exampleCalls(content).flatMap(call => callFaults(call).map(fault => `${call.name}: ${fault}`)),
        ...matches(content, /`([\w-]+)`/g)
          .filter(name => !names.has(name))
          .map(name => `"${name}" is not a known tool, argument, domain, field or skill`),
        ...matches(content, /\{\{(\w+)\}\}/g)
          .filter(name => !(name in variables))
          .map(name => `{{${name}}} stands for nothing`),
        ...linkedFiles(path, content)
          .filter(target => !(target in files))
          .map(target => `${target} does not exist`),
        ...missingFields(content),
      ].map(fault => `${path}: ${fault}`),
    ),
  ]
}

/** The agent writes only the fields that it has read about, so a section about a domain names each of them. */
const missingFields = (content: string) =>
  content.split(/^#+ /m).flatMap(section => {
    const domain = section.match(/^\w+/)?.[0] ?? ''
    const form = Object.hasOwn(SYNC_FORMS, domain) ? SYNC_FORMS[domain] : z.object({})
    return fieldNames(z.toJSONSchema(form, { io: 'input', unrepresentable: 'any' }))
      .filter(field => !section.includes(field))
      .map(
        field => `the section "${domain}" does not explain the field "${field}", which the agent may write`,
      )
  })

const fieldNames = ({ properties = {}, items }: z.core.JSONSchema.BaseSchema): string[] => [
  ...Object.entries(properties).flatMap(([name, form]) => [name, ...fieldNames(Object(form))]),
  ...(items ? fieldNames(Object(items)) : []),
]

function frontMatterFaults(content: string, folder: string, skills: string[]) {
  const fields = FRONT_MATTER.exec(content)?.groups
  if (!fields) return ['the front matter is missing or differs in form from that of the other skills']
  const description = fields.quoted ?? fields.folded.replaceAll('\n  ', ' ').trim()
  return describeIssues(frontMatterForm(folder, skills).safeParse({ ...fields, description }).error)
}

function callFaults({ name, args: json }: { name: string; args: string }) {
  if (!TOOLS[name]) return ['there is no such tool']
  let args: { domain: string; data: unknown }
  try {
    args = JSON.parse(json)
  } catch {
    return ['the arguments are not JSON']
  }
  const faults = formFaults(TOOLS[name], args)
  return faults.length || name !== 'sync_domain_data'
    ? faults
    : formFaults(SYNC_FORMS[args.domain], args.data)
}

/** A schema drops unknown fields without an error, so they are found by comparing its input and output. */
function formFaults(form: z.ZodType, given: unknown) {
  const { data, error } = form.safeParse(given)
  return error ? describeIssues(error) : droppedKeys(given, data).map(key => `"${key}" is not an argument`)
}

function droppedKeys(given: unknown, kept: unknown): string[] {
  if (!given || typeof given !== 'object') return []
  return Object.entries(given).flatMap(([key, value]) =>
    key in Object(kept) ? droppedKeys(value, Object(kept)[key]) : [key],
  )
}

const linkedFiles = (path: string, content: string) => [
  ...matches(content, /\/skills\/([\w/-]+\.md)/g),
  ...matches(content, /\]\((\.[^)]+)\)/g).map(link => posix.join(posix.dirname(path), link)),
]

const matches = (content: string, pattern: RegExp) => [...content.matchAll(pattern)].map(match => match[1])

const describeIssues = (error?: z.ZodError) =>
  error?.issues.map(({ path, message }) => `${path.join('.')}: ${message}`) ?? []
