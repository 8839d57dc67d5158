import { everybody } from '../audience'
import { samplePeople, strangers, type Person } from '../people'
import { neighbourhood } from './neighbourhood'

/** Somebody asks somebody to become friends. */
export interface FriendRequest {
  requestId: string
  fromId: string
  toId: string
  state: 'pending' | 'accepted' | 'rejected' | 'withdrawn'
  source: 'direct' | 'qr_scan' | 'cast'
  updatedAt: string
}

const HOUR_MS = 3_600_000
const SOURCES = ['direct', 'qr_scan', 'cast'] as const
const audience = everybody.slice(samplePeople.length)

/** At first everybody follows the three creators after them in the list. */
function creatorsFor(index: number): Person[] {
  const others = [...samplePeople.slice(index + 1), ...samplePeople.slice(0, index)]
  return others.filter(({ isCreator }) => isCreator).slice(0, 3)
}

/** Each sample person has some pages of everything, and some of the other sample people still to get to know. */
export function sampleRelations() {
  const follows = new Set<string>()
  const friends = new Set<string>()
  const requests: FriendRequest[] = []
  const befriend = (one: Person, other: Person): void => {
    friends.add(`${one.userId} ${other.userId}`)
    friends.add(`${other.userId} ${one.userId}`)
  }

  samplePeople.forEach((person, index) => {
    const follow = (one: Person, other: Person): void => void follows.add(`${one.userId} ${other.userId}`)
    const ask = (from: Person, to: Person, state: FriendRequest['state'], hoursAgo: number): void => {
      const requestId = `request-${from.userId.slice(-3)}-${to.userId.slice(-3)}`
      const updatedAt = new Date(Date.now() - hoursAgo * HOUR_MS).toISOString()
      const source = SOURCES[hoursAgo % SOURCES.length] ?? 'direct'
      requests.push({ requestId, fromId: from.userId, toId: to.userId, state, source, updatedAt })
    }

    creatorsFor(index).forEach((creator) => follow(person, creator))
    audience.forEach((fan) => follow(fan, person))
    neighbourhood.slice(0, 20).forEach((fan) => follow(fan, person))
    audience.slice(4).forEach((one) => follow(person, one))

    audience.slice(0, 23).forEach((one) => befriend(person, one))
    // Some were asked by this person, and the newest come last.
    audience.slice(0, 21).forEach((one, place) => ask(person, one, 'accepted', 200 - place))
    neighbourhood.slice(0, 3).forEach((one, place) => ask(person, one, place === 2 ? 'rejected' : 'pending', 9 - place))
    const newcomers = [...neighbourhood.slice(12), ...audience.slice(23)]
    newcomers.forEach((one, place) => ask(one, person, 'pending', 60 - 2 * place))
  })
  // One of the strangers has readers all the same.
  const [teller] = strangers
  if (teller) neighbourhood.slice(20).forEach((fan) => follows.add(`${fan.userId} ${teller.userId}`))

  // They are at the top of each other's lists.
  samplePeople.forEach((person, index) => {
    for (const distance of [1, 3]) {
      const other = samplePeople[(index + distance) % samplePeople.length]
      if (other) befriend(person, other)
    }
  })
  return { follows, friends, requests }
}
