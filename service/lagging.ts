import type { World } from './world'

/** For so long after a write, every read is answered as if it hadn't been. */
const LAG_MS = 800

/** Everything as it was before a write. */
interface EarlierWorld {
  fromMs: number
  /** When a write has changed it, by the clock that the app goes by. Not known as long as the write is under way. */
  untilMs?: number
  world: World
  /** What reads are answered from, and how many records it has. */
  asked?: { world: World; size: number }
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
type LaggingWorld = World & { earlier?: EarlierWorld[] }

export function setLagging(world: LaggingWorld, isLagging: boolean): void {
  world.earlier = isLagging ? [] : undefined
}

type Answer = (world: World) => Promise<Response>

/** Answers as a back end whose reads come from copies that lag behind. What is streamed comes at once. */
export async function answerLagging(request: Request, world: LaggingWorld, answer: Answer): Promise<Response> {
  const { earlier } = world
  const isStream = request.headers.get('accept')?.includes('event-stream')
  if (!earlier || isStream || !new URL(request.url).pathname.startsWith('/api/')) return answer(world)
  return request.method === 'GET' ? read(earlier, world, answer) : write(earlier, world, answer)
}

async function write(earlier: EarlierWorld[], world: World, answer: Answer): Promise<Response> {
  const before: EarlierWorld = { fromMs: performance.now(), world: copyWorld(world) }
  earlier.push(before)
  try {
    return await answer(world)
  } finally {
    before.untilMs = performance.now()
  }
}

async function read(earlier: EarlierWorld[], world: World, answer: Answer): Promise<Response> {
  const atMs = performance.now() - LAG_MS
  // What all know by now may have come while a longer write was under way.
  const knownMs = Math.max(-Infinity, ...earlier.flatMap(({ untilMs = Infinity }) => (untilMs > atMs ? [] : untilMs)))
  const later = earlier.filter(({ fromMs, untilMs = Infinity }) => untilMs > atMs && fromMs >= knownMs)
  earlier.splice(0, earlier.length, ...later)
  const standing = later
    .filter(({ untilMs }) => untilMs)
    .sort((one, other) => (one.untilMs ?? 0) - (other.untilMs ?? 0))
  for (const one of standing) {
    const asked = (one.asked ??= openCopy(one.world))
    // Only what people read is older: who has just signed in is known, and what a reading allows holds from then on.
    Object.assign(asked.world, { sessions: world.sessions, watchGrants: world.watchGrants })
    for (const [userId, person] of world.accounts)
      if (!asked.world.accounts.has(userId)) asked.world.accounts.set(userId, person)
    const response = await answer(asked.world)
    if (sizeOf(asked.world) === asked.size) return response
    // It has made something up, such as samples for somebody new. Their ids must be the same the next time.
    one.asked = undefined
  }
  return answer(world)
}

function openCopy(standing: World): { world: World; size: number } {
  const world = copyWorld(standing)
  return { world, size: sizeOf(world) }
}

/** Nobody carries out plans in a copy, since they would do so twice. */
const copyWorld = (world: World): World => ({
  ...copyOf<LaggingWorld>({ ...world, earlier: undefined }, new Map()),
  plans: [],
})

/** Who is there, what a reading allows, and choices that are what they were before somebody has read them. */
const UNCOUNTED: readonly (keyof World)[] = ['sessions', 'accounts', 'watchGrants', 'settings']

/** How many records there are. */
function sizeOf(world: World): number {
  const copies = new Map()
  copyOf({ ...world, ...Object.fromEntries(UNCOUNTED.map((name) => [name, undefined])) }, copies)
  return copies.size
}

/** Copies plain records and collections. Bytes, pictures and functions stay the same. */
function copyOf<Value>(value: Value, copies: Map<unknown, unknown>): Value {
  const copyInto = <Copy>(copy: Copy, fill: (copy: Copy) => void): Value => {
    copies.set(value, copy)
    fill(copy)
    return copy as unknown as Value
  }
  if (typeof value !== 'object' || value === null) return value
  if (copies.has(value)) return copies.get(value) as Value
  if (Array.isArray(value))
    return copyInto([] as unknown[], (copy) => value.forEach((one) => copy.push(copyOf(one, copies))))
  if (value instanceof Set) return copyInto(new Set(), (copy) => value.forEach((one) => copy.add(copyOf(one, copies))))
  if (value instanceof Map)
    return copyInto(new Map(), (copy) => value.forEach((one, key) => copy.set(key, copyOf(one, copies))))
  if (Object.getPrototypeOf(value) !== Object.prototype) return value
  return copyInto({} as Record<string, unknown>, (copy) => {
    for (const [name, one] of Object.entries(value)) copy[name] = copyOf(one, copies)
  })
}
