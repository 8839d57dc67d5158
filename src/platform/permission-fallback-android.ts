/*
 * Presents a permission notice through the page's own presenter if one is found, otherwise in the
 * system's alert or a modal. Installing it adds page hooks and the fallback presenter; from then
 * on one attempt runs at a time, and a notice that comes meanwhile fails at once. Page hooks wake,
 * pause or abandon the attempt, failures repeat it after growing delays, and `finish` ends it.
 */
import { writeLog } from './log'
import { showToast } from './messages'
import { addPageHooks, topPage, type PageRecord } from './page-host'
import { findPagePresenter, presentAsModal, setFallbackPresenter, type PermissionNotice } from './permission-notice'
import { isPermissionForeground } from './permissions'
import { shellModule, type AlertModule } from './shell'

const FIRST_DELAY_MS = 50
const LONGEST_DELAY_MS = 1000
const MAX_FAILURES = 3

interface Attempt {
  wake(): void
  pause(): void
  abandonIfOwnedBy(page: PageRecord): void
}

let running: Attempt | undefined
let isInstalled = false

/** Shows the notices of pages that have no dialog of their own: on Android in the system's dialog. */
export function installPermissionAlertFallback(): void {
  if (isInstalled) return
  isInstalled = true
  addPageHooks({
    show: () => running?.wake(),
    ready: () => running?.wake(),
    // Pausing only stops the timer of the next try. A dialog that is already open stays, and a
    // later `show` or `ready` tries again.
    hide: () => isPermissionForeground() || running?.pause(),
    unload: (page) => running?.abandonIfOwnedBy(page),
  })
  setFallbackPresenter((notice) => {
    if (running) notice.fail()
    else running = startAttempt(notice, () => (running = undefined))
  })
}

function startAttempt(notice: PermissionNotice, onEnd: () => void): Attempt {
  let owner = topPage()
  let delayMs = FIRST_DELAY_MS
  let failures = 0
  let isShown = false
  let isOver = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let dismiss: (() => void) | undefined

  // The order matters. `isOver` is set first because dismissing the dialog may call `answer`
  // again, and the place is freed before the notice is told, so that its callback can present
  // another notice straight away.
  function finish(tell: () => void): void {
    if (isOver) return
    isOver = true
    clearTimeout(timer)
    onEnd()
    tell()
  }

  function abandon(): void {
    finish(() => {
      dismiss?.()
      notice.fail()
    })
  }

  /** False: the user has gone to another page, and the notice with it. */
  function isOnItsPage(): boolean {
    // A notice may be asked for before any page is open; the first page found on top then becomes
    // its owner.
    owner ??= topPage()
    if (topPage() === owner) return true
    abandon()
    return false
  }

  function attempt(): void {
    // Wakes can come at any time and end here while a dialog is open. Otherwise a wake tries at
    // once and cancels the waiting timer.
    if (isOver || !isOnItsPage() || isShown || !isPermissionForeground()) return
    clearTimeout(timer)
    const page = findPagePresenter()
    if (page) return finish(() => page.present(notice))
    isShown = true
    const alert = shellModule('alert')
    if (alert) showAlert(alert)
    else void presentAsModal({ ...notice, success: answer, fail })
  }

  function showAlert(alert: AlertModule): void {
    const { title, content, confirmText, cancelText = '取消', showCancel = true } = notice
    try {
      dismiss = alert.show(
        { title, message: content, confirmText, cancelText: showCancel ? cancelText : undefined },
        answer,
      )
    } catch {
      fail()
    }
  }

  function answer(isConfirmed: boolean): void {
    if (isOnItsPage()) finish(() => notice.success(isConfirmed))
  }

  // The first failure waits 50 ms and the second 100 ms; the third gives up without another timer.
  function fail(): void {
    isShown = false
    failures += 1
    if (failures >= MAX_FAILURES) return finish(giveUp)
    timer = setTimeout(attempt, delayMs)
    delayMs = Math.min(LONGEST_DELAY_MS, delayMs * 2)
  }

  function giveUp(): void {
    const message = '[lumo-permission] alert_unavailable'
    writeLog({ level: 'warning', source: 'platform/permission-fallback-android', message })
    showToast({ text: '暂时无法显示权限说明，请稍后重试' })
    notice.fail()
  }

  // Deferred so that `running` is assigned before the attempt can end. Ending earlier would clear
  // `running` first, and the assignment would then leave a finished attempt there that blocks
  // later notices.
  queueMicrotask(attempt)
  return {
    wake: attempt,
    pause: () => clearTimeout(timer),
    abandonIfOwnedBy: (page) => page === owner && abandon(),
  }
}
