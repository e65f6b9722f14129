/** A turn that runs this long, or usually does, tells the user what happens when they leave the page. */
export const AWAY_HINT_MS = 120_000

/** With fewer earlier turns their typical length says nothing. */
export const AWAY_HINT_MIN_SAMPLES = 3

export const AWAY_HINT_COPY = {
  body: '这件要一会儿。关掉页面也会接着做，做完我在手机上告诉你。',
  mail: '这件要一会儿。关掉页面也会接着做，做完我发邮件告诉你。',
  none: '这件要一会儿。关掉页面也没关系，回来就能看到。',
  /** Closing the desktop application stops the work. */
  desktop: '这件要一会儿。合上电脑或退出应用会停下，开着窗口就行。',
} as const

/** Whether such turns usually take long, so that the hint is due from the start. */
export function longByHistory(typical: { samples: number; p50Ms: number } | null | undefined): boolean {
  return !!typical && typical.samples >= AWAY_HINT_MIN_SAMPLES && typical.p50Ms >= AWAY_HINT_MS
}

/** The sentence for how the user can be reached away from the screen. */
export function awayHintCopy({
  reach = null,
  desktop = false,
}: {
  reach?: string | null
  desktop?: boolean
} = {}): string {
  if (desktop) return AWAY_HINT_COPY.desktop
  return reach === 'body' || reach === 'mail' ? AWAY_HINT_COPY[reach] : AWAY_HINT_COPY.none
}
