/**
 * What a creator reads who wants to choose another asset after all of them were sent together, and before anybody knows what
 * became of that: why they can't, and the way on.
 */
export const PENDING_BATCH = { message: '请先继续上一次的整套确认', action: '继续整套确认' }
