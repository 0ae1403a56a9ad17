import type { WorkflowDefinition } from '../../../common/schemas/workflows'

type Variables = Record<string, unknown>

const PLACEHOLDER = /\$\{(\w+)\}/g

/** Fills the placeholders in all nested strings. A placeholder whose variable is missing is left unchanged. */
export function interpolateParams<Value>(value: Value, variables: Variables): Value {
  const fill = (value: unknown): unknown => {
    if (typeof value === 'string')
      return value.replace(PLACEHOLDER, (placeholder, name: string) =>
        Object.hasOwn(variables, name) ? (textOf(variables[name]) ?? placeholder) : placeholder,
      )
    if (Array.isArray(value)) return value.map(fill)
    if (typeof value !== 'object' || value === null) return value
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, fill(field)]))
  }
  return fill(value) as Value
}

/** Returns a copy of the workflow with the variables substituted into its steps. */
export const interpolateWorkflow = (
  workflow: WorkflowDefinition,
  variables: Variables,
): WorkflowDefinition => ({
  ...workflow,
  steps: workflow.steps.map(step => ({ ...step, params: interpolateParams(step.params, variables) })),
})

function textOf(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined
  if (Array.isArray(value)) return value.map(item => textOf(item) ?? '').join(',')
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}
