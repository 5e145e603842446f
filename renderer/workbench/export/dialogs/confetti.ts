// Bursts of confetti on a canvas, for an export with nothing left to do.

const PARTICLES = 55;
const FIRST_BURST_MS = 200;
const BURST_MS = 3550;
const PAUSE_MS = 1000;
const FADE_MS = 700;
const COLORS = (
  '#7c3aed #a78bfa #f59e0b #fbbf24 #ec4899 #f472b6 #10b981 #3b82f6 ' +
  '#60a5fa #f97316 #e11d48 #06b6d4 #22c55e #8b5cf6 #facc15'
).split(' ');

const between = (least: number, most: number) => least + Math.random() * (most - least);

/**
 * Canvas y grows downwards, so -π/2 points straight up, and the spread of 0.8π lets a piece leave
 * up to 144° to either side of that. Some therefore start out falling.
 */
function createParticle(x: number, y: number, canvasWidth: number) {
  const direction = -Math.PI / 2 + between(-0.8, 0.8) * Math.PI;
  const speed = between(1.8, 5.6);
  const isCircle = Math.random() < 0.38;
  const width = isCircle ? between(2.5, 5.5) : between(3, 9);
  return {
    x: x + between(-0.06, 0.06) * canvasWidth,
    y,
    speedX: Math.cos(direction) * speed,
    speedY: Math.sin(direction) * speed,
    width,
    height: isCircle ? width : width * between(0.3, 0.75),
    isRound: isCircle || Math.random() < 0.5,
    rotation: between(0, 2 * Math.PI),
    spin: between(-0.12, 0.12),
    fadeAfter: between(900, 1650),
    color: COLORS[Math.floor(between(0, COLORS.length))],
  };
}

function advance(pen: CanvasRenderingContext2D, bit: ReturnType<typeof createParticle>, age: number): void {
  // Runs once per drawn frame: gravity adds to the fall, while sideways speed loses 0.8 percent a
  // step.
  bit.speedY += 0.11;
  bit.x += bit.speedX;
  bit.y += bit.speedY;
  bit.rotation += bit.spin;
  bit.speedX *= 0.992;
  // Before fadeAfter the quotient is negative and the minimum holds opacity at 1. With fadeAfter
  // 900, age 1250 gives 1 - 350 / 700 = 0.5.
  const opacity = Math.min(1, 1 - (age - bit.fadeAfter) / FADE_MS);
  if (opacity <= 0.01) return;
  pen.save();
  pen.globalAlpha = opacity;
  pen.fillStyle = bit.color;
  pen.translate(bit.x, bit.y);
  pen.rotate(bit.rotation);
  pen.beginPath();
  if (bit.isRound) pen.ellipse(0, 0, bit.width / 2, bit.height / 2, 0, 0, 2 * Math.PI);
  else pen.rect(-bit.width / 2, -bit.height / 2, bit.width, bit.height);
  pen.fill();
  pen.restore();
}

/** Plays from below the badge until the returned function is called. */
export function launchConfetti(canvas: HTMLCanvasElement, badge: Element): () => void {
  let frame = 0;
  let timer = setTimeout(burst, FIRST_BURST_MS);

  function burst(): void {
    const pen = canvas.getContext('2d');
    const card = canvas.getBoundingClientRect();
    const origin = badge.getBoundingClientRect();
    // Setting the size also wipes the canvas. It equals the laid-out size, so differences between
    // the two rectangles serve directly as drawing coordinates.
    canvas.width = card.width;
    canvas.height = card.height;
    const particles = Array.from({ length: PARTICLES }, () =>
      createParticle(origin.left + origin.width / 2 - card.left, origin.bottom + 10 - card.top, card.width),
    );
    const startedAt = performance.now();
    frame = requestAnimationFrame(function draw(now) {
      if (!pen) return;
      pen.clearRect(0, 0, canvas.width, canvas.height);
      // The latest fade ends by 1650 + 700 = 2350 ms, so nothing visible is cut off here.
      if (now - startedAt >= BURST_MS) {
        timer = setTimeout(burst, PAUSE_MS);
        return;
      }
      for (const particle of particles) advance(pen, particle, now - startedAt);
      frame = requestAnimationFrame(draw);
    });
  }

  // Playback alternates between a pending timer and a pending frame, so both are cancelled;
  // cancelling one that has already run does nothing.
  return () => {
    clearTimeout(timer);
    cancelAnimationFrame(frame);
  };
}
