import { shallowRef } from 'vue'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import {
  fetchNotificationPreferences,
  saveNotificationMaster,
  saveNotificationPreference,
  type NotificationKind,
  type NotificationPreference,
} from './notification-preferences'

export interface NotificationSwitches {
  /** Null before they were read. */
  readonly items: readonly NotificationPreference[] | null
  /** Null where there is no switch for all. */
  readonly masterEnabled: boolean | null
  /** After "error" nothing can be switched until it was read anew. */
  readonly status: 'loading' | 'ready' | 'saving' | 'error'
  readonly message: string
  readonly saving: NotificationKind | 'master' | null
}

const UNREAD: NotificationSwitches = { items: null, masterEnabled: null, status: 'loading', message: '', saving: null }
const UNCONFIRMED = '保存结果暂未确认，请重新读取后再操作。'

const switches = shallowRef(UNREAD)
let owner = ''
/** What began under an earlier one counts no more. */
let round = 0
let reading: Promise<void> | undefined

/** The switches of whoever is signed in. All pages show the same ones. */
export function useNotificationSwitches() {
  forgetOthers()
  return { switches, load, save, saveMaster }
}

function forgetOthers(): void {
  const now = readSessionOwner()
  if (now === owner) return
  owner = now
  round += 1
  reading = undefined
  switches.value = UNREAD
}
let isListening = false
function listen(): void {
  if (!isListening) subscribeSessionChanges(forgetOthers)
  isListening = true
}

/** What is shown stays while it is read again, also when that fails. */
function load(isForced = false): Promise<void> {
  listen()
  forgetOthers()
  if (switches.value.status === 'saving') return Promise.resolve()
  if (reading && !isForced) return reading
  const own = (round += 1)
  const run = read(() => own === round).finally(() => {
    if (reading === run) reading = undefined
  })
  reading = run
  return run
}

async function read(isCurrent: () => boolean): Promise<void> {
  if (!switches.value.items) switches.value = UNREAD
  const outcome = await fetchNotificationPreferences()
  if (!isCurrent()) return
  if (outcome.ok) {
    const { items, enabled = null } = outcome.data
    switches.value = { items, masterEnabled: enabled, status: 'ready', message: '', saving: null }
  } else if (switches.value.status !== 'ready') {
    switches.value = { ...switches.value, status: 'error', message: outcome.message }
  }
}

async function change(saving: NotificationKind | 'master', send: () => Promise<Partial<NotificationSwitches> | null>) {
  forgetOthers()
  if (switches.value.status !== 'ready') return
  const own = (round += 1)
  reading = undefined
  switches.value = { ...switches.value, status: 'saving', saving, message: '' }
  const saved = await send()
  if (own !== round) return
  const end: Partial<NotificationSwitches> = saved
    ? { ...saved, status: 'ready' }
    : { status: 'error', message: UNCONFIRMED }
  switches.value = { ...switches.value, ...end, saving: null }
}

const save = (kind: NotificationKind, subscribed: boolean): Promise<void> =>
  change(kind, async () => {
    const outcome = await saveNotificationPreference({ kind, subscribed })
    const { items } = switches.value
    return outcome.ok && items ? { items: items.map((one) => (one.kind === kind ? outcome.data : one)) } : null
  })

const saveMaster = (masterEnabled: boolean): Promise<void> =>
  change('master', async () => ((await saveNotificationMaster(masterEnabled)).ok ? { masterEnabled } : null))
