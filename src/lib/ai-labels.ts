/** Tells that a work was made with the help of AI. */
export const AI_ASSISTED_LABEL = 'AI辅助生成'
/** The same for a work that shows people who agreed to it. */
export const AI_ASSISTED_PORTRAIT_LABEL = `${AI_ASSISTED_LABEL} · 肖像权已授权`
