import { showModal } from './messages'
import { topPage, type PageRecord } from './page-host'
import { isPermissionForeground } from './permissions'

export interface PermissionNotice {
  title: string
  content: string
  /** The cancel button is there unless this is false. */
  showCancel?: boolean
  cancelText?: string
  confirmText: string
  /** Called once with the answer. */
  success(isConfirmed: boolean): void
  /** Called once when the notice could not be shown, or was withdrawn. */
  fail(): void
}

export interface PagePresenter {
  page: PageRecord
  present(notice: PermissionNotice): void
  isPresenting(): boolean
  /** True: a notice was open, and the way back has answered it. */
  goBack(): boolean
}

let pagePresenter: PagePresenter | undefined
let fallbackPresenter: ((notice: PermissionNotice) => void) | undefined

/** The page that was shown last owns the notices. Gives the call that ends this registration, and no other. */
export function registerPagePresenter(presenter: PagePresenter): () => void {
  pagePresenter = presenter
  return () => {
    if (pagePresenter === presenter) pagePresenter = undefined
  }
}

export function setFallbackPresenter(presenter: (notice: PermissionNotice) => void): void {
  fallbackPresenter = presenter
}

/** The page on top, when it can show a notice now. */
export function findPagePresenter(): PagePresenter | undefined {
  return pagePresenter?.page === topPage() && isPermissionForeground() ? pagePresenter : undefined
}

export function presentPermissionNotice(notice: PermissionNotice): void {
  const page = findPagePresenter()
  if (page) page.present(notice)
  else if (fallbackPresenter) fallbackPresenter(notice)
  else void presentAsModal(notice)
}

export const isPermissionNoticeOpen = (): boolean => findPagePresenter()?.isPresenting() ?? false

export async function presentAsModal(notice: PermissionNotice): Promise<void> {
  const answer = await showModal(notice)
  if (answer === 'unavailable') notice.fail()
  else notice.success(answer === 'confirmed')
}

/** Asked before a page's own way back. */
export function consumePermissionBackPress(): boolean {
  return pagePresenter?.page === topPage() && Boolean(pagePresenter?.goBack())
}
