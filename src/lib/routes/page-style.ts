import { APP_CONFIGURATION } from './app-configuration'

/** How a page looks before its own component has drawn anything. */
export interface PageStyle {
  readonly titleText: string
  /** The status bar's texts. */
  readonly titleColor: '#000000' | '#ffffff'
  readonly backgroundColor: string
  /** Behind the content, where that differs from the window. */
  readonly backgroundColorContent?: string
  /** The page turns its content over by itself. */
  readonly disableScroll?: boolean
}

export const GREY = APP_CONFIGURATION.backgroundColor
export const WHITE = '#ffffff'
export const BLACK = '#000000'
export const LIGHT_TEXT = { titleColor: WHITE } as const

export function page(titleText: string, backgroundColor: string = GREY, rest?: Partial<PageStyle>): PageStyle {
  return { titleText, titleColor: APP_CONFIGURATION.titleColor, backgroundColor, ...rest }
}

/** Nearly every start begins with these two. The table of all comes later, with the code of all pages. */
export const FIRST_PAGE_STYLES = {
  'pages/consume/home': page('首页', BLACK, LIGHT_TEXT),
  'pages/auth/app-startup': page('欢迎', GREY, LIGHT_TEXT),
}

const styles = new Map<string, PageStyle>(Object.entries(FIRST_PAGE_STYLES))

export function addPageStyles(more: Readonly<Record<string, PageStyle>>): void {
  for (const [route, style] of Object.entries(more)) styles.set(route, style)
}

export const findPageStyle = (route: string): PageStyle | undefined => styles.get(route)
