import { computed, ref, type Ref } from 'vue'
import { captureConsumerScope } from '@/api/service-runtime'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { whileSame } from '@/lib/while-same'
import type { PremiereLiveController } from '../../live/live-controller-types'
import type { LiveRole } from '../../live/live-session'

/** What the room's address tells of its visitor. */
export interface RoomVisitor {
  premiereId?: string
  ticketId?: string
  isFromProfile?: boolean
  /** The view that is asked for. */
  role?: LiveRole
}

/** What all that can be done in a room has in common. Only `useRoomInteractions` writes to it. */
export interface RoomCore {
  readonly controller: PremiereLiveController
  readonly visitor: Readonly<Ref<RoomVisitor>>
  readonly isShown: Readonly<Ref<boolean>>
  /** Grows with each absence, and with each other person. */
  readonly visit: Readonly<Ref<number>>
  readonly isInteractive: Readonly<Ref<boolean>>
  readonly isCreator: Readonly<Ref<boolean>>
  readonly viewRole: Readonly<Ref<LiveRole>>
}

export function createRoomCore(controller: PremiereLiveController) {
  const visitor = ref<RoomVisitor>({})
  const isShown = ref(true)
  const visit = ref(0)
  /** The view that its creator has chosen here. */
  const chosenView = ref<LiveRole>()
  const isInteractive = computed(() => controller.displayPhase.value === 'interactive')
  const isCreator = computed(() => controller.state.value.permissions?.role === 'creator')
  const viewRole = computed<LiveRole>(() =>
    isCreator.value ? (chosenView.value ?? visitor.value.role ?? 'creator') : 'viewer',
  )
  return { controller, visitor, isShown, visit, chosenView, isInteractive, isCreator, viewRole }
}

/** Holds until the room is left, or belongs to somebody else. */
export const captureVisit = ({ visit }: RoomCore): (() => boolean) => whileSame(() => visit.value)

/** A word for who is still there. */
export const tellVisitor = (core: RoomCore, text: string): void => showScopedToast(text, captureVisit(core))

/** Who is signed in, and at which service; null for nobody. */
export function readRoomAccount(): string | null {
  const identity = getConsumerLoginIdentity()
  return identity && JSON.stringify([captureConsumerScope().origin, identity.userId])
}
