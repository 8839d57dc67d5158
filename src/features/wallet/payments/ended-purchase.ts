/** How an earlier purchase has ended, for whoever is about to buy again. `EndNotice.vue` tells it. */
export interface EndedPurchase {
  orderId: string
  text: string
  /** Forgets the note of it. Only the notice calls it, once it was read. */
  read(): void
}

/** For a press that would have bought. */
export const askAgain = (ended: EndedPurchase): EndedPurchase => ({
  ...ended,
  text: `${ended.text.replace(/。$/, '')}。如仍需购买，请再次确认。`,
})
