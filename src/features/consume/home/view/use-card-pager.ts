import { computed, nextTick, onBeforeUnmount, onMounted, watch, type Ref } from 'vue'
import { prefersReducedMotion } from '@/platform/system-info'
import { createCardDrag } from './card-drag'
import { isWithinReach } from './card-motion'
import { createCardTrack } from './card-track'

/** Cards further away from the current one are not drawn, however long the list is. */
const REACH = 2

export interface PagedCard<Item> {
  readonly key: string
  readonly item: Item
  readonly index: number
}

export interface CardPagerOptions<Item> {
  track: Readonly<Ref<HTMLElement | null>>
  items: () => readonly Item[]
  itemKey: (item: Item) => string
  current: () => number
  durationMs: () => number
  isLocked: () => boolean
  isCircular: () => boolean
  onSwipe: (index: number) => void
  onSettled: (index: number) => void
}

/** Moves cards as the viewer wants, and to the one that the owner names. */
export function useCardPager<Item>(options: CardPagerOptions<Item>) {
  const { items, itemKey, current } = options
  /** The card that the viewer sees, or is about to see. */
  let shownKey: string | undefined
  let isTelling = false

  // They keep the order in which they came, also when the list has another one: an element that is moved in the document loses its
  // video.
  const cards = computed<readonly PagedCard<Item>[]>((before = []) => {
    const now = items().map((item, index) => ({ key: itemKey(item), item, index }))
    const byKey = new Map(now.map((card) => [card.key, card]))
    return [...new Set([...before.flatMap(({ key }) => byKey.get(key) ?? []), ...now])]
  })
  const shownCard = () => cards.value.find(({ key }) => key === shownKey)
  const currentCard = () => cards.value.find(({ index }) => index === current())

  const count = (): number => items().length
  const isCircular = (): boolean => options.isCircular() && count() > 1
  /** What a finger has set in motion always comes to rest softly. */
  const untouchedMs = (): number => (prefersReducedMotion() ? 0 : options.durationMs())
  const canSwipe = (): boolean => !options.isLocked() && count() > 1
  const drawnCards = computed(() =>
    cards.value
      .filter(({ index }) => isWithinReach(index, current(), count(), isCircular(), REACH))
      .map((card) => ({ ...card, isCurrent: card.index === current() })),
  )

  const track = createCardTrack({ element: () => options.track.value, count, isCircular, onArrived: arrive })
  const drag = createCardDrag({
    canSwipe,
    rest: track.getPlace,
    last: () => (isCircular() ? null : count() - 1),
    hold: track.hold,
    drag: track.drag,
    release: (step, speed) => void move(step, speed, options.durationMs()),
  })

  function cardAtPlace(place: number): PagedCard<Item> | undefined {
    return cards.value.find(({ index }) => track.placeOf(index, place) === place)
  }

  async function move(step: -1 | 0 | 1, speed: number, durationMs: number): Promise<void> {
    const place = track.getPlace()
    const next = step !== 0 && canSwipe() ? cardAtPlace(place + step) : undefined
    if (!next) return track.glide(place, durationMs, step === 0 ? speed : 0)
    shownKey = next.key
    isTelling = true
    await track.glide(place + step, durationMs, speed)
    // After another swipe before that, only the last card is told.
    if (shownKey !== next.key) return
    isTelling = false
    // Now that the card is on its way, the owner may start its video.
    tell()
    if (!track.isMoving()) void nextTick(arrive)
  }

  function tell(): void {
    const index = shownCard()?.index
    if (index !== undefined && index !== current() && !options.isLocked()) options.onSwipe(index)
  }

  function arrive(): void {
    if (isTelling) return
    if (shownKey === currentCard()?.key) options.onSettled(current())
    else follow()
  }

  /** Brings the current card into view. Only from its neighbour there is something to see on the way. */
  function follow(): void {
    drag.forget()
    const [before, next] = [shownCard(), currentCard()]
    if (!next) return
    shownKey = next.key
    const place = track.placeOf(next.index)
    const placeBefore = before && track.placeOf(before.index, place)
    if (placeBefore === undefined || Math.abs(placeBefore - place) !== 1) return track.jump(place)
    if (placeBefore !== track.getPlace()) track.jump(placeBefore)
    void track.glide(place, untouchedMs())
  }

  watch(
    [cards, current, isCircular],
    () => {
      track.layOut()
      const card = currentCard()
      const isShown = card?.key === shownKey && track.getPlace() === track.placeOf(current())
      if (!isTelling && !isShown) follow()
    },
    { flush: 'post' },
  )
  onMounted(() => {
    track.layOut()
    follow()
  })
  onBeforeUnmount(track.hold)

  return {
    drawnCards,
    drag,
    /** For keys, wheels and screen readers. */
    turn(step: -1 | 1): void {
      if (canSwipe()) void move(step, 0, untouchedMs())
    },
  }
}
