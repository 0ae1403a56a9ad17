import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react'
import { remember } from '../kit/remember'
import { Toaster } from '../kit/toaster'

const themes = ['light', 'dark', 'system'] as const
export type Theme = (typeof themes)[number]

interface ThemeContextValue {
  /** The theme that the user chose. */
  theme: Theme
  /** The theme currently in effect. */
  resolvedTheme: 'light' | 'dark'
  setTheme(theme: Theme): void
  /** Switches from dark to light, and from any other setting to dark. */
  toggleTheme(): void
}

const STORAGE_KEY = 'velmora-theme'
const ThemeContext = createContext<ThemeContextValue | undefined>(undefined)

export function useTheme(): ThemeContextValue {
  const value = useContext(ThemeContext)
  if (!value) throw new Error('useTheme must be used within ThemeProvider')
  return value
}

function storedTheme(): Theme {
  const stored = localStorage.getItem(STORAGE_KEY) as Theme
  return themes.includes(stored) ? stored : 'light'
}

const darkSystem = matchMedia('(prefers-color-scheme: dark)')
function watchSystem(onChange: () => void) {
  darkSystem.addEventListener('change', onChange)
  return () => darkSystem.removeEventListener('change', onChange)
}

function applyTheme(resolvedTheme: 'light' | 'dark') {
  const { classList } = document.documentElement
  classList.remove('light', 'dark')
  classList.add(resolvedTheme)
}

/** Sets the theme before React's first render, which may come after the first paint. */
export function applyStoredTheme() {
  const theme = storedTheme()
  applyTheme(theme !== 'system' ? theme : darkSystem.matches ? 'dark' : 'light')
}

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [theme, setTheme] = useState(storedTheme)
  const systemIsDark = useSyncExternalStore(watchSystem, () => darkSystem.matches)
  const systemTheme = systemIsDark ? 'dark' : 'light'
  const resolvedTheme = theme === 'system' ? systemTheme : theme

  useLayoutEffect(() => applyTheme(resolvedTheme), [resolvedTheme])

  useEffect(() => remember(STORAGE_KEY, theme), [theme])

  const value = useMemo(
    () => ({
      theme,
      resolvedTheme,
      setTheme,
      toggleTheme: () => setTheme(current => (current === 'dark' ? 'light' : 'dark')),
    }),
    [theme, resolvedTheme],
  )
  return <ThemeContext value={value}>{children}</ThemeContext>
}

export const ToasterWithTheme = () => <Toaster theme={useTheme().theme} />
