import { pause } from '@/lib/pause'
import { showModal, showToast } from './messages'

const RETRY_MS = 1500

let question: Promise<boolean> | undefined

/** Often only a single answer was lost, and most browsers ask for it again. */
export async function loadTwice<Code>(load: () => Promise<Code>): Promise<Code> {
  try {
    return await load()
  } catch {
    await pause(RETRY_MS)
    return load()
  }
}

/** For what nobody has asked for: a lost connection only delays it, and nobody hears of it. */
export async function loadInSilence<Code>(load: () => Promise<Code>): Promise<Code> {
  try {
    return await load()
  } catch {
    await pause(RETRY_MS)
    return loadInSilence(load)
  }
}

/**
 * Loads code that somebody waits for. A phone has it in its package. In a browser it may be lost for good: some browsers
 * never ask again for a script that they couldn't get, and a new version of the app takes the old scripts away. Then only
 * loading the page anew helps. Its user decides that, since they may have typed something; the call fails when they don't
 * want to.
 */
export async function fetchCode<Code>(load: () => Promise<Code>): Promise<Code> {
  if (__PHONE__) return load()
  try {
    return await loadTwice(load)
  } catch (error) {
    if (!(await wantsPageAnew())) throw error
  }
  try {
    return await load()
  } catch {
    await loadPageAnew()
    return fetchCode(load)
  }
}

/** One question for all that is missing. */
function wantsPageAnew(): Promise<boolean> {
  question ??= showModal({
    title: '页面没有加载完整',
    content: '可能是网络不稳定，或 Tavlo 刚刚更新。重新加载后就能继续，还没发出的文字请先复制。',
    cancelText: '暂不',
    confirmText: '重新加载',
  })
    .then((answer) => answer === 'confirmed')
    .finally(() => (question = undefined))
  return question
}

/** Comes back only without a connection: the browser would put a page of its own in place of ours. */
export async function loadPageAnew(): Promise<void> {
  try {
    const { ok } = await fetch(window.location.pathname, { cache: 'reload' })
    if (!ok) throw new Error('The app is not there')
  } catch {
    showToast({ text: '网络异常，请稍后重试' })
    return
  }
  // Safari never asks again for a script that it preloaded in vain, unless the page fetches it. To ask is enough: waiting for
  // the answers, a page would hang with the first that never comes.
  for (const { href } of document.querySelectorAll<HTMLLinkElement>('[rel=modulepreload]'))
    void fetch(href).catch(() => undefined)
  window.location.reload()
  await new Promise(() => undefined)
}
