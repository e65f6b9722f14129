/** Lets each key through at most so many times in a sliding window, by a clock that nobody can set. */
export class RateLimiter {
  readonly #maxRequests: number
  readonly #windowMs: number
  readonly #accepted = new Map<string, number[]>()
  readonly #timer: NodeJS.Timeout

  constructor({ maxRequests, windowMs }: { maxRequests?: number; windowMs?: number } = {}) {
    this.#maxRequests = maxRequests || 60
    this.#windowMs = windowMs || 60_000
    this.#timer = setInterval(() => this.cleanup(), this.#windowMs)
  }

  /** True and counted, or false when the key has used up its window; a refusal is not counted. */
  async checkLimit(key: string): Promise<boolean> {
    const recent = this.#recent(key)
    this.#accepted.set(key, recent)
    if (recent.length >= this.#maxRequests) return false
    recent.push(performance.now())
    return true
  }

  /** For how long a key that was refused has to wait. */
  getWaitMs(key: string): number {
    const recent = this.#recent(key)
    return recent.length < this.#maxRequests ? 0 : recent[0]! + this.#windowMs - performance.now()
  }

  getRemaining(key: string): number {
    return Math.max(0, this.#maxRequests - this.#recent(key).length)
  }

  reset(key: string): void {
    this.#accepted.delete(key)
  }

  cleanup(): void {
    for (const key of this.#accepted.keys()) {
      const recent = this.#recent(key)
      if (recent.length === 0) this.#accepted.delete(key)
      else this.#accepted.set(key, recent)
    }
  }

  /** Stops the periodic clean-up, which keeps the process alive until then. */
  destroy(): void {
    clearInterval(this.#timer)
  }

  getStats() {
    return { totalKeys: this.#accepted.size, maxRequests: this.#maxRequests, windowMs: this.#windowMs }
  }

  #recent(key: string): number[] {
    const windowStart = performance.now() - this.#windowMs
    return (this.#accepted.get(key) ?? []).filter((time) => time > windowStart)
  }
}
