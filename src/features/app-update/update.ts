/*
 * Leads one update from the question to the server up to the restart. It reads the running
 * versions, settles a restart that is still due, asks for an update, chooses a plan and, after the
 * user agrees, opens the download page or installs the package. One run at a time is let in, and
 * errors end as a failed result. Silent runs skip the short notices and ask the server at most
 * once a day after a readable reply, but they do open the update dialog.
 */
import { apiBaseUrl } from '@/api/service-runtime'
import { withQuery } from '@/lib/query'
import { updateModule, type UpdateModule } from '@/platform/app-updates'
import { ageMs } from '@/platform/clock'
import { openExternalUrl } from '@/platform/external-url'
import { sendHttp } from '@/platform/http'
import { writeLog } from '@/platform/log'
import { showModal, showToast, type ModalOptions } from '@/platform/messages'
import { waysFromHere } from '@/platform/page-host'
import { storage } from '@/platform/storage'
import { chooseUpdatePlan, decodeCheckUpdateReply, type AppUpdatePlan, type AvailableUpdate } from './check-reply'
import { installPackage, type FailedStage } from './install-package'
import { isRestartPending, notePendingRestart } from './pending-restart'

const LAST_CHECK_KEY = 'lumo.app-update.last-silent-check'
const DAY_MS = 86_400_000

export type AppUpdateResult =
  | { status: 'busy' | 'unsupported' | 'latest' | 'restart_required' }
  | { status: 'failed'; stage?: Exclude<FailedStage, null> }
  | { status: 'update_available'; plan: AppUpdatePlan }

/** Who has asked: somebody on the page about the app, or the app itself after its start. */
export type UpdateAsker = 'manual' | 'silent'

/**
 * Stays set while dialogs are open, too, so a second caller gets busy instead of a second dialog.
 */
let isRunning = false

/** Looks for a newer version and, if its owner wants it, puts it in place. Never fails. */
export async function runAppUpdate(asker: UpdateAsker): Promise<AppUpdateResult> {
  if (isRunning) return { status: 'busy' }
  const { toast } = waysFromHere()
  const tell = (text: string): void => void (asker === 'manual' && toast({ text }))
  const updates = updateModule()
  if (!updates) {
    tell('当前环境不支持在线更新')
    return { status: 'unsupported' }
  }
  // Set before the first await, so no other call can slip in between the check and this line.
  isRunning = true
  try {
    // Without the await, the flag would be cleared at once and a rejection would escape the catch.
    return await update(updates, asker, tell)
  } catch (error) {
    writeLog({ level: 'warning', source: 'features/app-update/update', message: '[app-update] 检查更新失败:', error })
    tell('检查更新失败')
    return { status: 'failed' }
  } finally {
    isRunning = false
  }
}

async function readCode(read: () => Promise<number>, name: string): Promise<number> {
  const code = await read()
  if (!Number.isSafeInteger(code) || code <= 0) throw new Error(`${name} version unavailable`)
  return code
}

async function update(
  updates: UpdateModule,
  asker: UpdateAsker,
  tell: (text: string) => void,
): Promise<AppUpdateResult> {
  // The function is handed over without its module and called on its own, so it can't rely on
  // this.
  const resourceCode = await readCode(updates.resourceVersionCode, 'Running resource')
  const nativeCode = await readCode(updates.nativeVersionCode, 'Native')
  // Comes before the request: while an installed version waits for its start, no other update is
  // looked for.
  if (isRestartPending(nativeCode, resourceCode)) {
    if (asker === 'manual') await offerRestart(updates)
    return { status: 'restart_required' }
  }
  // Reports the latest version without asking. A manual run goes on to the server regardless.
  if (asker === 'silent' && wasCheckedToday()) return { status: 'latest' }
  const reply = decodeCheckUpdateReply(await ask(resourceCode, nativeCode))
  if (!reply) throw new Error('unreadable reply')
  // Noted after the reply could be read, so a failed silent check is tried again the next time.
  if (asker === 'silent') noteCheck()

  const plan = chooseUpdatePlan(reply, resourceCode, nativeCode)
  if (!reply.hasUpdate || plan.kind === 'none') {
    tell('已是最新版本')
    return { status: 'latest' }
  }
  if (plan.kind === 'full_unsupported') {
    tell('当前版本暂不支持在线更新，请稍后重试')
    return { status: 'update_available', plan }
  }
  if (plan.kind === 'incompatible') {
    tell('此更新不兼容当前安装包，请升级完整安装包')
    return { status: 'failed' }
  }
  if (!(await isWanted(reply))) return { status: 'update_available', plan }
  if (plan.kind === 'full') {
    const outcome = await openExternalUrl(plan.url)
    // Ends in the catch of runAppUpdate, as a failure without a stage.
    if (outcome === 'absent') throw new Error('Full update unavailable')
    if (outcome === 'failed') showToast({ text: '无法打开下载页面，请稍后重试' })
    return { status: 'update_available', plan }
  }
  const stage = await installPackage(updates, plan)
  if (stage) return { status: 'failed', stage }
  // Noted before the restart is offered, so that it is remembered even when the user declines or
  // the restart fails.
  notePendingRestart({ nativeVersionCode: nativeCode, resourceVersionCode: reply.latestVersionCode })
  await offerRestart(updates)
  return { status: 'update_available', plan }
}

/** Without a token: signed-out people get new versions, too. */
async function ask(versionCode: number, nativeVersionCode: number): Promise<unknown> {
  const path = withQuery('/api/v1/app/check-update', { platform: 'android', versionCode, nativeVersionCode })
  // The path brings its own leading slash, so one at the end of the base is removed.
  const { status, bytes } = await sendHttp({ url: apiBaseUrl().replace(/\/$/, '') + path }).response
  if (status !== 200) throw new Error(`HTTP ${status}`)
  return JSON.parse(new TextDecoder().decode(bytes))
}

/**
 * A forced update has no cancel button, yet anything but a confirmation still counts as no.
 */
async function isWanted(update: AvailableUpdate): Promise<boolean> {
  const { title, latestVersion, changelog, fileSize, forceUpdate } = update
  const lines = [changelog ?? '修复已知问题，提升使用体验', ...(fileSize ? [`安装包大小：${fileSize}`] : [])]
  const answer = await showModal({
    title: title ?? `发现新版本 v${latestVersion}`,
    content: lines.join('\n'),
    confirmText: '立即更新',
    cancelText: '稍后再说',
    showCancel: !forceUpdate,
    isDeed: true,
  })
  return answer === 'confirmed'
}

async function offerRestart(updates: UpdateModule): Promise<void> {
  const ready = { title: '更新完成', content: '新版本已准备好，是否立即重启？', confirmText: '立即重启' }
  // Declining changes nothing; the next manual run offers the restart again.
  if (!(await isAgreed(ready))) return
  try {
    await updates.restart()
  } catch {
    // When the restart fails, the user can agree to quit instead, since the new version runs after
    // the next start anyway.
    const content = '自动重启未完成，请退出后重新打开应用。'
    if (await isAgreed({ title: '新版本已安装', content, confirmText: '退出应用' })) updates.quit()
  }
}

/** The question can be closed, and the app stays as it is. */
const isAgreed = async (offer: ModalOptions): Promise<boolean> =>
  (await showModal({ ...offer, showCancel: false, isDeed: true })) === 'confirmed'

function wasCheckedToday(): boolean {
  try {
    const atMs = Number(storage.get(LAST_CHECK_KEY) ?? 0)
    // A time in the future, as after the clock was set back, doesn't count; otherwise checks could
    // stay away for long. Nothing stored reads as 0, and text that is no number fails the
    // comparison, too.
    return atMs <= Date.now() && ageMs(atMs) < DAY_MS
  } catch {
    return false
  }
}
function noteCheck(): void {
  try {
    storage.set(LAST_CHECK_KEY, String(Date.now()))
  } catch {
    // Asked once more at the next start.
  }
}
