const MINUTE_MS = 60_000
const OWN_BYTES = ["'self'", 'data:', 'blob:']

/** The fixed numbers of the HTTP front; what an operator may change stands in the environment. */
export const productionConfig = {
  security: {
    helmet: {
      contentSecurityPolicy: {
        directives: {
          // Files of a workspace take a token, which no element can send: the page fetches them and shows the bytes.
          'connect-src': OWN_BYTES,
          'font-src': [...OWN_BYTES, 'https:'],
          'frame-src': ["'self'", 'blob:'],
          'img-src': OWN_BYTES,
          'media-src': OWN_BYTES,
          'worker-src': ["'self'", 'blob:'],
          // An installation in a local network speaks plain HTTP: sent to HTTPS, its page would stay empty.
          'upgrade-insecure-requests': null,
        },
      },
    },
    /** Somebody who tries passwords gets a few thousand a day at most. */
    authRateLimit: { timeWindow: 15 * MINUTE_MS, max: 30 },
    /** High enough for an office behind one address. */
    rateLimit: { timeWindow: MINUTE_MS, max: 6000 },
    uploadRateLimit: { timeWindow: 15 * MINUTE_MS, max: 200 },
  },
  performance: {
    timeout: {
      /** Longer than the minute for which reverse proxies keep a connection, so that they end it first. */
      keepAlive: 65_000,
      headers: 66_000,
      /** Without a byte in either direction; the slowest routes answer well within it. */
      server: 10 * MINUTE_MS,
    },
  },
  logging: {
    access: {
      /** The log and its predecessor each stay below this size. */
      maxBytes: 16 * 1024 * 1024,
    },
  },
  /** Documents travel as JSON too. */
  bodyLimit: 50 * 1024 * 1024,
} as const
