import { onScopeDispose, shallowRef, watch } from 'vue'
import { createRedCarpetState, type RedCarpetState } from '@/features/launch/red-carpet/red-carpet-state'
import { createPausableScheduler } from '@/lib/pausable-scheduler'
import { LAB_SCENES, type LabScene } from '../inspector/lab-scenes'

/** How long the invitation takes to tear. */
const TEAR_MS = 1100
/** Somebody is on the carpet by then. */
const OPENING_MS = 5000

type Scene = LabScene | 'carpet-opening' | 'opening-stage'

const SCENES: readonly Scene[] = [...LAB_SCENES.map(({ scene }) => scene), 'carpet-opening', 'opening-stage']
const SPEECH_PHASES = ['intro', 'speech', 'outro'] as const
const CARPET_VIEWS = ['portrait', 'styling', 'red-carpet', 'finale'] as const

const findName = <Name extends string>(names: readonly Name[], name: string | undefined): Name | undefined =>
  names.find((known) => known === name)

/** A guest with a sample's face, as far on the carpet as the address says. */
function carpetAt(name: string | undefined): RedCarpetState {
  const first = createRedCarpetState()
  const view = findName(CARPET_VIEWS, name)
  const capturedCount = view === 'finale' ? 3 : 0
  return view ? { ...first, view, portraitId: 'young-woman', consent: true, capturedCount } : first
}

/** Where a made-up guest stands on the way from the hall to the theater. */
export function usePremiereLab(query: Readonly<Record<string, string>>, isActive: () => boolean) {
  const scene = shallowRef<Scene>('lobby')
  const lobbyPhase = shallowRef<'lobby' | 'ticket' | 'torn'>('lobby')
  const hasStarted = shallowRef(false)
  /** Kept while other parts of the lab are looked at. */
  const carpet = shallowRef(createRedCarpetState())
  const scheduler = createPausableScheduler({ paused: !isActive() })
  onScopeDispose(scheduler.dispose)
  watch(isActive, (isRunning) => scheduler.setPaused(!isRunning))

  function enter(next: Scene): void {
    scheduler.clear()
    scene.value = next
    hasStarted.value = false
    if (next === 'lobby' || next === 'ticket') lobbyPhase.value = next
    // Their own photo is gone with the carpet that it was chosen on.
    if (next === 'carpet' && carpet.value.portraitId === 'local-photo') carpet.value = createRedCarpetState()
    if (next === 'carpet-opening') scheduler.schedule(() => (hasStarted.value = true), OPENING_MS)
  }

  function tear(): void {
    if (scene.value !== 'ticket' || lobbyPhase.value !== 'ticket') return
    lobbyPhase.value = 'torn'
    scheduler.schedule(() => enter('carpet'), TEAR_MS)
  }

  enter(findName(SCENES, query.scene) ?? 'lobby')
  if (scene.value === 'carpet') carpet.value = carpetAt(query.carpetView)

  return {
    scene,
    lobbyPhase,
    hasStarted,
    carpet,
    enter,
    tear,
    speechPhase: findName(SPEECH_PHASES, query.stagePhase) ?? SPEECH_PHASES[0],
  }
}
