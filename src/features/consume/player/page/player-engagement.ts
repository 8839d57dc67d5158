import { waysFromHere, type PageWays } from '@/platform/page-host'
import { engagementCache, type EngagementKind } from '../../content/engagement-cache'
import { readEngagement, writeEngagement } from '../../content/engagement-state'
import type { PlayerPageCore } from './player-page-core'

const WORDS: Record<EngagementKind, string> = { like: '点赞', favorite: '收藏' }

/** Likes and favourites of the work in the player. A tap on a state that nobody is sure of only finds it out. */
export function createPlayerEngagement(core: PlayerPageCore, askForLogin: () => void) {
  const { view, memory } = core

  const stopListening = engagementCache.subscribe((releaseId, kind, value) => {
    if (releaseId !== view.card.value?.releaseId || !memory.lease.isCurrent()) return
    view.engagement[kind] = { isOn: value ?? view.engagement[kind].isOn, isUnconfirmed: value === null }
  })

  async function toggle(kind: EngagementKind): Promise<void> {
    core.checkSession(true)
    const releaseId = view.card.value?.releaseId
    if (!releaseId) return
    if (!view.isSignedIn.value) return askForLogin()
    const [{ lease }, { toast }] = [memory, waysFromHere()]
    const commit = engagementCache.begin(releaseId, kind, lease.isCurrent)
    if (!commit) return
    const isHere = (): boolean => !memory.isUnloaded && lease.isCurrent() && view.card.value?.releaseId === releaseId
    view.pendingEngagement.add(kind)
    try {
      const isOn = await findState(kind, { releaseId, isCurrent: lease.isCurrent, isHere, commit, toast })
      if (isOn === undefined) return
      const written = await writeEngagement(releaseId, kind, !isOn)
      if (!lease.isCurrent()) return
      const confirmed = written.state ?? (await readEngagement(releaseId, kind))
      commit(confirmed)
      if (!isHere()) return
      const action = isOn ? `取消${WORDS[kind]}` : WORDS[kind]
      if (confirmed === !isOn) toast({ text: `已${action}` })
      else toast({ text: `未能确认${action}，请重试`, about: `《${view.card.value?.title}》` })
    } finally {
      view.pendingEngagement.delete(kind)
      commit()
    }
  }

  interface Change {
    releaseId: string
    isCurrent(): boolean
    isHere(): boolean
    commit(value: boolean): void
    toast: PageWays['toast']
  }

  /** Nothing when there is nothing to change yet: the viewer has been told why. */
  async function findState(kind: EngagementKind, change: Change): Promise<boolean | undefined> {
    const { releaseId, isCurrent, isHere, commit, toast } = change
    const known = engagementCache.get(releaseId, kind)
    const shown = known ?? view.engagement[kind].isOn
    if (known !== null && shown !== null) return shown
    const found = await readEngagement(releaseId, kind)
    if (!isCurrent()) return undefined
    if (known === null && found !== null) commit(found)
    if (!isHere()) return undefined
    const about = `《${view.card.value?.title}》`
    if (found === null) return void toast({ text: `暂时无法读取${WORDS[kind]}状态，请重试`, about })
    view.engagement[kind] = { isOn: found, isUnconfirmed: false }
    if (known === null) return void toast({ text: `${found ? '已' : '当前未'}${WORDS[kind]}` })
    return found
  }

  return { toggle, dispose: stopListening }
}
