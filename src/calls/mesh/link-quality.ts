import type { LinkQuality, LinkSample } from './types'

/** A link is degraded, or bad, from this share of lost packets on. */
const LOSS_DEGRADED = 0.05
const LOSS_BAD = 0.12
/** In bits per second. A link with less is degraded, or bad. */
const NARROW_BITRATE = 40_000
const STARVED_BITRATE = 24_000
const RTT_DEGRADED_S = 0.4

/** The fields that we read. Each type of report has some of them. */
type Report = Partial<
  Record<
    | 'fractionLost'
    | 'roundTripTime'
    | 'packetsReceived'
    | 'availableOutgoingBitrate'
    | 'currentRoundTripTime',
    unknown
  >
> & { type: string; state?: string }

/** Grades the statistics of one link. */
export function gradeLink(reports: Iterable<Report>): LinkSample {
  let loss = 0
  let rtt = 0
  let availableBitrate = 0
  let packetsReceived = 0
  for (const report of reports) {
    // What the other side reports of the streams that we send.
    if (report.type === 'remote-inbound-rtp') {
      loss = Math.max(loss, toNumber(report.fractionLost))
      rtt = Math.max(rtt, toNumber(report.roundTripTime))
    } else if (report.type === 'inbound-rtp') {
      packetsReceived += toNumber(report.packetsReceived)
    } else if (report.type === 'candidate-pair' && report.state === 'succeeded') {
      availableBitrate = Math.max(availableBitrate, toNumber(report.availableOutgoingBitrate))
      rtt = Math.max(rtt, toNumber(report.currentRoundTripTime))
    }
  }
  const narrow = availableBitrate > 0 && availableBitrate < NARROW_BITRATE
  const state = grade(loss, rtt, availableBitrate, narrow)
  return { state, loss, availableBitrate, rtt, narrow, packetsReceived }
}

function grade(loss: number, rtt: number, bitrate: number, narrow: boolean): LinkQuality {
  if (loss >= LOSS_BAD || (bitrate > 0 && bitrate < STARVED_BITRATE)) return 'bad'
  return loss >= LOSS_DEGRADED || narrow || rtt > RTT_DEGRADED_S ? 'degraded' : 'good'
}

const toNumber = (value: unknown): number => (typeof value === 'number' ? value : 0)
