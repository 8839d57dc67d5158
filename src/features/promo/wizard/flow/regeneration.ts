import { shallowRef } from 'vue'
import { composePersonDescription } from '../../characters/person-description'
import { showToast } from '@/platform/messages'
import { emptyAssetDraft } from '../asset-form/asset-draft'
import type { AssetFacts } from './asset-facts'
import type { FlowBase } from './flow-base'
import type { PersonRuns } from './person-runs'

type RegenerationParts = FlowBase & { facts: AssetFacts; personRuns: PersonRuns }

const MOST = 2000

/** Tells why nothing is drawn. */
const refuse = (text: string): void => void showToast({ text, isFailure: true })

/** One wish for another picture. It is sent again as the same one, however often the sheet is opened. */
interface CandidateWish {
  tileKey: string
  text: string
  mode: 'edit' | 'redraw'
  isSameVisit(): boolean
  /** Its words have arrived. */
  done(): void
}

export type FlowRegeneration = ReturnType<typeof createRegeneration>

/** Has a candidate or a person drawn anew, also while its sheet is closed. */
export function createRegeneration({ core, sheets, facts, objects, persons, ...parts }: RegenerationParts) {
  const wish = shallowRef<CandidateWish>()
  /** The person who is being drawn anew. */
  const personName = shallowRef('')

  function forgetWish(): void {
    const own = wish.value
    if (own) {
      // The server draws it, and something else is looked at meanwhile.
      if (objects.generationPhase(own) === 'generating') own.done()
      objects.dismissGeneration(own)
    }
    wish.value = undefined
    sheets.isCandidateInBackground = false
  }

  function closeCandidate(): void {
    forgetWish()
    objects.close()
  }

  /** What is drawn unseen is left to its asset, which shows how far it is. */
  function endUnseen(): void {
    if (sheets.isCandidateInBackground) closeCandidate()
  }

  function wishFor(tileKey: string, text: string, mode: CandidateWish['mode'], done: () => void): CandidateWish {
    const known = wish.value
    const isSame = known?.tileKey === tileKey && known.text === text && known.mode === mode && known.isSameVisit()
    return isSame ? known : { tileKey, text, mode, isSameVisit: core.capture(), done }
  }

  async function regenerateCandidate(typed: string, done: () => void, mode: 'edit' | 'redraw' = 'edit'): Promise<void> {
    const { preview } = objects
    const text = typed.trim()
    if (!preview || !text || (preview.adopted && !objects.imageReady)) return
    if (text.length > MOST) return refuse('描述最多 2000 字，请调整后重试')
    const { tile } = preview
    if (tile.character || tile.review) {
      if (await objects.generate(text, { tile })) done()
      return
    }
    const own = wishFor(tile.key, text, mode, done)
    wish.value = own
    const isCurrent = (): boolean => own.isSameVisit() && wish.value === own && objects.preview?.tile.key === tile.key
    const unseen = (): boolean => sheets.isCandidateInBackground
    const input = { draft: own, current: isCurrent, unseen, redraw: mode === 'redraw' }
    const isDone = await objects.generate(text, { tile, input })
    if (wish.value !== own) return
    // Another asset is on the screen by now.
    if (!isCurrent()) return forgetWish()
    if (!isDone && !unseen()) return
    if (isDone) done()
    closeCandidate()
  }

  const lookOf = (roleId: string, age: string) =>
    facts.items.find(({ kind, entityRef, variant }) => kind === 'character' && entityRef === roleId && variant === age)

  async function regeneratePerson(periodId: string, typed: string, done: () => void): Promise<void> {
    const { preview } = persons
    const period = preview?.periods.find(({ id, required }) => id === periodId && required)
    const look = preview && period && lookOf(preview.roleId, period.label)
    if (!preview || !look || !persons.confirmedPreview || !typed.trim()) return
    const form = { ...emptyAssetDraft('ai'), description: typed }
    const { description, shared_requirements: shared } = composePersonDescription(look.description, form)
    if (description.length > MOST) {
      return refuse('人物介绍和补充描述合计最多 2000 字，请调整后重试')
    }
    const isSameVisit = core.capture()
    const isCurrent = (): boolean =>
      isSameVisit() && persons.preview?.personId === preview.personId && persons.preview.roleId === preview.roleId
    const finished = parts.personRuns.finished()
    personName.value = preview.name
    const hasBegun = await persons.prepareGenerate(description, undefined, isCurrent, shared, periodId)
    if (isSameVisit()) personName.value = ''
    // Somebody else is on the screen by now.
    if (!isCurrent()) return void (hasBegun && done())
    if (sheets.isPersonHidden) {
      const isLost = !hasBegun && finished === parts.personRuns.finished()
      if (isLost) refuse(persons.error || '人物生成未完成，请重试')
      else done()
    } else if (hasBegun) done()
    else return
    persons.close()
  }

  return {
    personName,
    regenerateCandidate,
    regeneratePerson,
    closeCandidate,
    /** How far the picture is that was ordered in the sheet. */
    candidatePhase: () =>
      wish.value && wish.value.tileKey === objects.preview?.tile.key ? objects.generationPhase(wish.value) : 'idle',
    /** The editor was closed: what is being drawn already goes on unseen. */
    leaveCandidate(): void {
      if (objects.busy && wish.value) sheets.isCandidateInBackground = true
      else forgetWish()
    },
    /** Draws the ages that a person still lacks. */
    async completePerson(): Promise<void> {
      const { current } = facts
      if (current && persons.preview) {
        await persons.prepareGenerate(current.description.trim() || current.name, undefined, undefined, '')
      }
    },
    endUnseen,
    hide(): void {
      endUnseen()
      personName.value = ''
    },
    reset(): void {
      forgetWish()
      personName.value = ''
    },
  }
}
