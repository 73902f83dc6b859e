let lastTouch = 0

for (const touch of ['pointerdown', 'pointerup', 'pointercancel'])
  addEventListener(touch, () => (lastTouch = Date.now()), { capture: true, passive: true })

/** When a finger last came down on the screen or left it, in milliseconds since 1970. */
export const touchedAt = () => lastTouch
