/*
 * Takes an update package from its address to an installed state in three steps: download, digest
 * check, install. Each step shows its own progress toast and withdraws it at the end. A failed
 * step tells the user and comes back as the name of its stage instead of an exception, and a file
 * that fails the check or the install is removed.
 */
import type { UpdateModule } from '@/platform/app-updates'
import { monotonicNowMs } from '@/platform/clock'
import { writeLog } from '@/platform/log'
import { showToast } from '@/platform/messages'
import { matchesDigest } from './package-digest'

const FILE = 'lumo-update.wgt'
const ATTEMPTS = 3
const SHOWN_EVERY_MS = 500
/** It is always withdrawn. */
const LONGEST_MS = 86_400_000
const SOURCE = 'features/app-update/update'

/** What went wrong; null when the package is installed. */
export type FailedStage = 'download' | 'verify' | 'install' | null

const warn = (what: string, error: unknown): void =>
  writeLog({ level: 'warning', source: SOURCE, message: `[app-update] ${what}`, error })

function showProgress(text: string): () => void {
  return showToast({ text, icon: 'loading', durationMs: LONGEST_MS })
}

/**
 * Returns null after three failed attempts. From the second on, the text starts with the number of
 * the retry.
 */
async function download(updates: UpdateModule, url: string): Promise<string | null> {
  let withdraw: (() => void) | undefined
  try {
    for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
      const begin = attempt > 0 ? `重试${attempt} ` : ''
      const show = (percent: number): void => void (withdraw = showProgress(`${begin}下载中 ${percent}%`))
      try {
        // The await matters: without it a rejection would bypass the catch, and no retry would
        // follow.
        return await downloadOnce(updates, url, show)
      } catch (error) {
        warn(`download ${attempt + 1} failed`, error)
      }
    }
    return null
  } finally {
    withdraw?.()
  }
}

async function downloadOnce(updates: UpdateModule, url: string, show: (percent: number) => void): Promise<string> {
  let shown = -1
  let shownAtMs = 0
  const { status, path } = await updates.download(url, FILE, (received, total) => {
    const percent = Math.min(100, Math.floor((received / total) * 100))
    // Updates are held back for 500 ms after the last one, except the first and the one for 100
    // percent.
    const isSoon = percent < 100 && shown >= 0 && monotonicNowMs() - shownAtMs < SHOWN_EVERY_MS
    // An unknown or zero total gives no usable percentage, so nothing is shown.
    if (!(total > 0) || percent === shown || isSoon) return
    shown = percent
    shownAtMs = monotonicNowMs()
    show(percent)
  })
  if (status === 200 && path) return path
  // Throwing makes any other status, or a missing path, count as a failed attempt.
  throw new Error(`HTTP ${status}`)
}

/** Only what was announced is run: a file with another digest is thrown away. */
async function isGenuine(updates: UpdateModule, path: string, expected: string): Promise<boolean> {
  let withdraw = showProgress('校验安装包…')
  try {
    const percent = (done: number): void => void (withdraw = showProgress(`校验安装包 ${done}%`))
    return await matchesDigest(updates, path, expected, percent)
  } catch (error) {
    warn('the package could not be read', error)
    // A file that can't be read is treated like one with the wrong digest.
    return false
  } finally {
    withdraw()
  }
}

/**
 * A failed removal is ignored, so that it doesn't hide the stage that went wrong.
 */
const discard = (updates: UpdateModule, path: string): Promise<void> => updates.remove(path).catch(() => undefined)

/** Downloads new pages and scripts, proves them and lays them over the shell. They run after the next start. */
export async function installPackage(updates: UpdateModule, plan: { url: string; md5: string }): Promise<FailedStage> {
  const path = await download(updates, plan.url)
  if (path === null) {
    showToast({ text: '下载失败，请检查网络后重试' })
    return 'download'
  }
  if (!(await isGenuine(updates, path, plan.md5))) {
    await discard(updates, path)
    showToast({ text: '安装包校验失败，请重新下载' })
    return 'verify'
  }
  const withdraw = showProgress('正在安装更新，请勿关闭应用…')
  try {
    await updates.install(path)
    withdraw()
    return null
  } catch (error) {
    withdraw()
    warn('install failed', error)
    await discard(updates, path)
    showToast({ text: '热更新安装失败' })
    return 'install'
  }
}
