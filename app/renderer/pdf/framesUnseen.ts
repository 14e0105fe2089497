/**
 * The renderer draws each piece of a page in the browser's next frame, and there is none while nobody sees the window:
 * from then on whoever waits for a frame goes on at once.
 */
const nextFrame = window.requestAnimationFrame.bind(window);
const cancelFrame = window.cancelAnimationFrame.bind(window);
const waiting = new Map<number, FrameRequestCallback>();

// The browser holds timers back, too, but no messages.
const { port1: here, port2: there } = new MessageChannel();
here.onmessage = ({ data: frame }) => {
  const callback = waiting.get(frame);
  window.cancelAnimationFrame(frame);
  callback?.(performance.now());
};
const goOnUnseen = () => {
  if (document.hidden) for (const frame of waiting.keys()) there.postMessage(frame);
};

window.requestAnimationFrame = (callback) => {
  const frame = nextFrame((time) => {
    waiting.delete(frame);
    callback(time);
  });
  waiting.set(frame, callback);
  goOnUnseen();
  return frame;
};
window.cancelAnimationFrame = (frame) => {
  waiting.delete(frame);
  cancelFrame(frame);
};
document.addEventListener('visibilitychange', goOnUnseen);
