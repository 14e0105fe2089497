import type { NoFitAnswer } from '../../shared/geometry/nofit.ts';
import type { EngineStats } from './engineStats.ts';
import type { PackedAnswers } from './messages.ts';

/** The file in which a child process leaves the answers of its batch. */
export interface AnswerFile {
  startIndex: number;
  count: number;
  results: NoFitAnswer[];
  /** Milliseconds spent on the pairs. */
  duration: number;
  engineStats: EngineStats;
}

export function answerFileText({ startIndex, count, results, duration, engineStats }: AnswerFile): string {
  return JSON.stringify({ startIndex, count, results, duration, engineStats });
}

/**
 * Reads such a file straight into flat lists: making an object of every point would keep the one thread that reads
 * all files busy for longer than the processes need to compute them. Fails on a file that is not whole.
 */
export function readAnswerFile(bytes: Buffer): { answers: PackedAnswers; engineStats: EngineStats } {
  const start = bytes.indexOf('"results":');
  if (start < 0) throw new Error('The file holds no results');
  const reader = new AnswerReader(bytes, start + '"results":'.length);
  const answers = reader.answers();
  const rest = JSON.parse(`{${bytes.toString('utf8', reader.at + 1)}`) as Pick<AnswerFile, 'engineStats'>;
  return { answers, engineStats: rest.engineStats };
}

const code = (character: string) => character.charCodeAt(0);
const CLOSE_LIST = code(']');
const OPEN_RECORD = code('{');
const CLOSE_RECORD = code('}');
const COMMA = code(',');
const MINUS = code('-');
const POINT = code('.');
const ZERO = code('0');
const NULL = code('n');
/** Whole numbers up to this, divided by a power of ten, give exactly the number that was written. */
const MOST_DIGITS = 15;

class AnswerReader {
  readonly #coordinates: Float64Array;
  #coordinateCount = 0;
  readonly #counts: number[] = [];

  constructor(
    private readonly bytes: Buffer,
    public at: number,
  ) {
    // A coordinate takes seven bytes at least.
    this.#coordinates = new Float64Array(Math.ceil(bytes.length / 7));
  }

  answers(): PackedAnswers {
    const sizes: number[] = [];
    this.#list(() => {
      if (this.bytes[this.at] === NULL) {
        this.at += 'null'.length;
        sizes.push(-1);
      } else {
        sizes.push(this.#list(() => this.#ring()));
      }
    });
    const coordinates = this.#coordinates.subarray(0, this.#coordinateCount);
    return { rings: { coordinates, counts: Int32Array.from(this.#counts) }, sizes: Int32Array.from(sizes) };
  }

  #ring(): void {
    const hasHoles = this.bytes[this.at] === OPEN_RECORD;
    if (hasHoles) this.#skip('{"points":');
    this.#points();
    const place = this.#counts.push(0) - 1;
    if (!hasHoles) return;
    this.#skip(',"children":');
    this.#counts[place] = this.#list(() => this.#points());
    this.#skip('}');
  }

  #points(): void {
    const place = this.#counts.push(0) - 1;
    this.#counts[place] = this.#list(() => {
      this.#skip('{"x":');
      this.#coordinates[this.#coordinateCount++] = this.#number();
      this.#skip(',"y":');
      this.#coordinates[this.#coordinateCount++] = this.#number();
      this.#skip('}');
    });
  }

  /** Reads the members of a list and returns their number. */
  #list(member: () => void): number {
    this.#skip('[');
    let count = 0;
    if (this.bytes[this.at] !== CLOSE_LIST) {
      do {
        member();
        count++;
      } while (this.bytes[this.at++] === COMMA);
      this.at--;
    }
    this.#skip(']');
    return count;
  }

  #number(): number {
    const { bytes } = this;
    const start = this.at;
    const negative = bytes[this.at] === MINUS;
    if (negative) this.at++;
    let digits = 0;
    let value = 0;
    let decimals = -1;
    for (; ; this.at++) {
      const byte = bytes[this.at]!;
      if (byte >= ZERO && byte <= ZERO + 9) {
        value = value * 10 + byte - ZERO;
        digits++;
        if (decimals >= 0) decimals++;
      } else if (byte === POINT) decimals = 0;
      else break;
    }
    // An exponent, too many digits, or the null that stands for no number.
    if (digits === 0 || digits > MOST_DIGITS || !isEnd(bytes[this.at])) return this.#anyNumber(start);
    if (decimals > 0) value /= POWERS_OF_TEN[decimals]!;
    return negative ? -value : value;
  }

  #anyNumber(start: number): number {
    while (this.at < this.bytes.length && !isEnd(this.bytes[this.at])) this.at++;
    const value = JSON.parse(this.bytes.toString('latin1', start, this.at)) as number | null;
    return value ?? Number.NaN;
  }

  #skip(text: string): void {
    const last = this.at + text.length - 1;
    if (this.bytes[last] !== text.charCodeAt(text.length - 1)) {
      throw new Error(`Expected ${text} at byte ${this.at} of ${this.bytes.length}`);
    }
    this.at = last + 1;
  }
}

const POWERS_OF_TEN = Array.from({ length: MOST_DIGITS + 1 }, (_, exponent) => 10 ** exponent);

function isEnd(byte: number | undefined): boolean {
  return byte === COMMA || byte === CLOSE_RECORD;
}
