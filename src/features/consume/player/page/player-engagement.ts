/*
 * Turns a tap on like or favourite into a write whose outcome is checked before it is announced.
 * `toggle` settles session and sign-in and opens a change in the shared cache, then `change`
 * reads, writes and commits. The view follows through the cache subscription, which lasts until
 * `dispose`.
 */
import { tellFailure } from '@/features/account/tell-failure'
import { titleInMarks } from '@/lib/work-title'
import { waysFromHere } from '@/platform/page-host'
import { engagementCache, type EngagementKind } from '../../content/engagement-cache'
import { readEngagement, writeEngagement } from '../../content/engagement-state'
import type { PlayerPageCore } from './player-page-core'

const WORDS: Record<EngagementKind, string> = { like: '点赞', favorite: '收藏' }

/** Likes and favourites of the work in the player. A tap on a state that nobody is sure of only finds it out. */
export function createPlayerEngagement(core: PlayerPageCore, askForLogin: () => void) {
  const { view, memory } = core

  const stopListening = engagementCache.subscribe((releaseId, kind, value) => {
    if (releaseId !== view.card.value?.releaseId || !memory.lease.isCurrent()) return
    // Null keeps the last known side and only marks it: an `isOn` of true becomes true with
    // `isUnconfirmed` set.
    view.engagement[kind] = { isOn: value ?? view.engagement[kind].isOn, isUnconfirmed: value === null }
  })

  async function toggle(kind: EngagementKind): Promise<void> {
    // This comes before the card is read, since a changed session may empty the card and replace
    // the lease.
    core.checkSession(true)
    const { releaseId, title } = view.card.value ?? {}
    if (!releaseId) return
    if (!view.isSignedIn.value) return askForLogin()
    const [{ lease }, { toast }] = [memory, waysFromHere()]
    const commit = engagementCache.begin(releaseId, kind, lease.isCurrent)
    if (!commit) return
    // Asked anew at each use, because the page can unload or show another work during an await.
    // The lease is the one from the tap, not whatever `memory.lease` holds later.
    const isHere = (): boolean => !memory.isUnloaded && lease.isCurrent() && view.card.value?.releaseId === releaseId
    const say = (text: string): void => void (isHere() && toast({ text }))
    view.pendingEngagement.add(kind)
    try {
      const changing = change(kind, { releaseId, isCurrent: lease.isCurrent, isHere, commit, say })
      await tellFailure(titleInMarks(title || '视频'), changing)
    } finally {
      view.pendingEngagement.delete(kind)
      commit()
    }
  }

  interface Change {
    releaseId: string
    isCurrent(): boolean
    isHere(): boolean
    commit(value: boolean | null): void
    say(text: string): void
  }

  /** Gives what went wrong, if anything did. */
  async function change(kind: EngagementKind, begun: Change): Promise<string | undefined> {
    const { releaseId, isCurrent, isHere, commit, say } = begun
    const known = engagementCache.get(releaseId, kind)
    // Undefined means the cache has no entry, so the view's value serves; null means an earlier
    // change ended unclear, and forces a read.
    let isOn = known ?? view.engagement[kind].isOn
    if (known === null || isOn === null) {
      isOn = await readEngagement(releaseId, kind)
      if (!isCurrent()) return undefined
      if (isOn === null) return `暂时无法读取${WORDS[kind]}状态，请重试`
      if (known === null) commit(isOn)
      if (isHere()) view.engagement[kind] = { isOn, isUnconfirmed: false }
      // After an unclear change the tap stops at telling the state. If the state was merely
      // unread, say false, the tap goes on and writes true.
      if (known === null) return void say(`${isOn ? '已' : '当前未'}${WORDS[kind]}`)
    }
    const written = await writeEngagement(releaseId, kind, !isOn)
    if (!isCurrent()) return undefined
    // Without a state in the answer the server is read once more. If that gives null too, null is
    // committed and the text below reports failure.
    const confirmed = written.state ?? (await readEngagement(releaseId, kind))
    commit(confirmed)
    const action = isOn ? `取消${WORDS[kind]}` : WORDS[kind]
    if (confirmed !== !isOn) return `未能确认${action}，请重试`
    return void say(`已${action}`)
  }

  return { toggle, dispose: stopListening }
}
