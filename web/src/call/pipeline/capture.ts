interface CapturedBlock {
  samples: Float32Array<ArrayBuffer>;
  /** End time of the block on the audio context's clock, in seconds. */
  endedAt: number;
}

/** The parts of the audio thread's global scope that are used here. */
interface AudioThread {
  AudioWorkletProcessor: new () => { port: MessagePort };
  registerProcessor: (name: string, processor: unknown) => void;
  sampleRate: number;
  /** The number of the first sample frame that is being processed. */
  currentFrame: number;
}

/** The offset between the two clocks is the smallest difference seen in this many blocks. */
const CLOCK_BLOCKS = 16;

let processorUrl: string | undefined;

/**
 * Passes the sound of a source to `onBlock` in mono blocks, each with the time of its end on the page's clock
 * (`performance.now`). Blocks are recorded on the audio thread: while the page is busy they arrive late, but complete
 * and with the right time. `blockSize` must be a multiple of 128. Close the source's audio context to stop.
 */
export async function captureBlocks(
  source: AudioNode,
  blockSize: number,
  onBlock: (samples: Float32Array<ArrayBuffer>, time: number) => void,
): Promise<void> {
  const { context } = source;
  processorUrl ??= URL.createObjectURL(
    new Blob([`(${registerBlockProcessor})(globalThis)`], { type: 'text/javascript' }),
  );
  await context.audioWorklet.addModule(processorUrl);
  const node = new AudioWorkletNode(context, 'blocks', { channelCount: 1, processorOptions: { blockSize } });
  // The clocks drift apart, and the audio clock stands still while the computer sleeps.
  const differences: number[] = [];
  node.port.onmessage = ({ data: { samples, endedAt } }: MessageEvent<CapturedBlock>) => {
    // `currentTime` advances while the page is busy, and so shows how late the block arrived.
    differences.push(performance.now() - 1000 * Math.max(endedAt, context.currentTime));
    if (differences.length > CLOCK_BLOCKS) differences.shift();
    onBlock(samples, 1000 * endedAt + Math.min(...differences));
  };
  source.connect(node);
  // Some browsers process only nodes that are connected to an output. This one is silent.
  node.connect(context.destination);
}

/**
 * Runs on the audio thread, so it must not use anything from outside the function. Joins the browser's pieces of 128
 * samples into blocks.
 */
function registerBlockProcessor(thread: AudioThread): void {
  const PIECE_SAMPLES = 128;
  class BlockProcessor extends thread.AudioWorkletProcessor {
    readonly block: Float32Array<ArrayBuffer>;
    filled = 0;

    constructor({ processorOptions }: { processorOptions: { blockSize: number } }) {
      super();
      this.block = new Float32Array(processorOptions.blockSize);
    }

    process([[piece]]: [[Float32Array?]]): boolean {
      // `piece` is undefined while the microphone delivers no sound.
      if (piece) this.block.set(piece, this.filled);
      else this.block.fill(0, this.filled, this.filled + PIECE_SAMPLES);
      this.filled += PIECE_SAMPLES;
      if (this.filled === this.block.length) {
        const endedAt = (thread.currentFrame + PIECE_SAMPLES) / thread.sampleRate;
        this.port.postMessage({ samples: this.block.slice(), endedAt } satisfies CapturedBlock);
        this.filled = 0;
      }
      return true;
    }
  }
  thread.registerProcessor('blocks', BlockProcessor);
}
