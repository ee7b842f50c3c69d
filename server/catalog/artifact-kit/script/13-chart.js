// @component chart | chart
{
  // Names, labels and colours may come from live data: escape them in the drawing, and set them as text elsewhere.

  const MARGIN = { top: 8, right: 8, bottom: 24 };
  // An estimate in drawing units. Space for labels is worked out from character counts, without
  // measuring text.
  const CHARACTER_WIDTH = 7;

  // Strings, null, NaN and infinite values all fail, so "12" in the data counts as a gap and not
  // as 12.
  const isNumber = (value) => Number.isFinite(value);
  const sum = (values) => values.reduce((total, value) => total + value, 0);

  /** The given colour when the browser knows it, else the one of the palette. */
  function colourAt(index, colour) {
    return typeof colour === 'string' && CSS.supports('color', colour)
      ? colour
      : `var(--chart-${(index % 5) + 1})`;
  }

  // Escapes attribute values but inserts the content as it is, because that may be nested markup.
  // Callers with plain text must escape it first, as svgText does.
  function svgElement(name, attributes, content = '') {
    const pairs = Object.entries(attributes).map(([key, value]) => `${key}="${escapeMarkup(value)}"`);
    return `<${name} ${pairs.join(' ')}>${content}</${name}>`;
  }

  const svgText = (className, x, y, anchor, content) =>
    svgElement('text', { class: className, x, y, 'text-anchor': anchor }, escapeMarkup(content));

  /** The configuration with its defaults, and with a colour for each series. */
  function readConfig(chart) {
    // Builds new objects for each drawing, so the points that drawLines adds do not end up in the
    // stored configuration. `series` has to be an array, or this throws. A chart without a width,
    // as in a closed tab, is laid out 600 wide, and one below 240 is laid out at 240.
    const config = chart._chart;
    return {
      ...config,
      labels: (config.labels ?? []).map((label) => String(label ?? '')),
      series: config.series.map((series, index) => ({
        name: String(series.name ?? ''),
        data: series.data ?? [],
        colour: colourAt(index, series.color),
      })),
      width: Math.max(240, Math.round(chart.clientWidth) || 600),
      height: Number(config.height) > 0 ? Number(config.height) : 240,
      values: new Intl.NumberFormat(locale(), config.format),
    };
  }

  // --- Donut and pie ---

  function drawSlices(config) {
    const { labels, series, width, height, values } = config;
    // A value that is no number becomes 0 instead of being dropped, so that positions still match
    // labels and colours.
    const data = (series[0]?.data ?? []).map((value) => (isNumber(value) ? value : 0));
    const slices = data.map((value, index) => ({
      name: labels[index] ?? '',
      value,
      colour: colourAt(index, config.colors?.[index]),
    }));
    const isDonut = config.type === 'donut';
    const outer = Math.min(height, width) / 2 - 4;
    const inner = isDonut ? outer * 0.62 : 0;
    // Two decimals would join the ends of a full ring in a small drawing, and nothing would be left of it.
    const point = (radius, angle) =>
      `${(width / 2 + radius * Math.cos(angle)).toFixed(4)} ${(height / 2 + radius * Math.sin(angle)).toFixed(4)}`;

    // Negative values take no part of the ring. The 1 avoids a division by zero when nothing is
    // positive.
    const whole = sum(data.map((value) => Math.max(0, value))) || 1;
    // Starts at twelve o'clock. As y grows downwards in SVG, rising angles run clockwise.
    let start = -Math.PI / 2;
    let drawing = '';
    for (const [index, { value, colour }] of slices.entries()) {
      // A skipped slice keeps its index, so `data-i` still finds the right tooltip.
      if (value <= 0) continue;
      const angle = (value / whole) * 2 * Math.PI;
      // An arc whose ends coincide is not drawn, so one slice with the whole ring would vanish
      // without this small gap.
      const end = start + angle - 0.0001;
      // Tells SVG to take the longer way round. A value of 3 out of 4 spans 270 degrees and sets
      // it.
      const isLarge = angle > Math.PI ? 1 : 0;
      const outerArc = `${point(outer, start)} A ${outer} ${outer} 0 ${isLarge} 1 ${point(outer, end)}`;
      const path = isDonut
        ? `M ${outerArc} L ${point(inner, end)} A ${inner} ${inner} 0 ${isLarge} 0 ${point(inner, start)} Z`
        : `M ${width / 2} ${height / 2} L ${outerArc} Z`;
      const outline = { stroke: 'var(--background)', 'stroke-width': 2 };
      drawing += svgElement('path', { d: path, fill: colour, ...outline, 'data-i': index });
      // Adds the full angle and not the shortened end, so the gaps do not add up.
      start += angle;
    }
    if (isDonut) {
      const total = String(config.centerValue ?? values.format(sum(data)));
      drawing += svgElement(
        'text',
        {
          class: 'chart-center-value',
          x: width / 2,
          y: height / 2 - 2,
          'text-anchor': 'middle',
          fill: 'var(--foreground)',
        },
        escapeMarkup(total),
      );
      drawing += svgElement(
        'text',
        {
          class: 'chart-center-label',
          x: width / 2,
          y: height / 2 + 20,
          'text-anchor': 'middle',
          fill: 'var(--muted-foreground)',
        },
        escapeMarkup(config.centerLabel ?? ''),
      );
    }
    // These entries have no label, so showTip leaves out the heading.
    const tips = slices.map((slice) => ({ rows: [slice] }));
    return { drawing, legend: slices, state: { kind: 'slices', tips, values, width } };
  }

  // --- Axes ---

  /** A round distance between grid lines for about four of them. */
  function niceStep(range) {
    // A range of 870 gives 217.5, a magnitude of 100 and a ratio of 2.175; the first factor that
    // covers it is 2.5, so the step is 250. A range of 0 falls back to a step of 1.
    const raw = range / 4 || 1;
    const magnitude = 10 ** Math.floor(Math.log10(raw));
    const factor = [1, 2, 2.5, 5].find((candidate) => raw / magnitude <= candidate) ?? 10;
    return factor * magnitude;
  }

  /** The lowest and highest value that the drawing reaches, zero included. */
  function valueRange({ labels, series, stacked, type }) {
    const reached = [0];
    for (const index of labels.keys()) {
      const values = series.map(({ data }) => data[index]).filter(isNumber);
      if (!stacked) {
        reached.push(...values);
      } else if (type === 'bar') {
        // Stacked bars pile up positive and negative values apart, while stacked lines follow the
        // running total. For 5, -3 and 4 the bars reach 9 and -3, but the lines pass 5, 2 and 6.
        // This has to match drawBars and drawLines, or shapes would leave the drawing.
        reached.push(sum(values.filter((value) => value > 0)), sum(values.filter((value) => value < 0)));
      } else {
        let running = 0;
        for (const value of values) {
          running += value;
          reached.push(running);
        }
      }
    }
    return { min: Math.min(...reached), max: Math.max(...reached) };
  }

  function axisFormat(config, step, high) {
    const isCompact = high >= 10_000;
    // Takes the decimals from the step, so neighbouring ticks do not round to the same label: 0.25
    // needs two. toFixed removes floating-point noise first.
    const decimals = (String(Number(step.toFixed(10))).split('.')[1] ?? '').length;
    return new Intl.NumberFormat(locale(), {
      // Compact numbers would otherwise read "5000 €" below "10.000 €" in German.
      useGrouping: true,
      ...config.format,
      notation: isCompact ? 'compact' : 'standard',
      minimumFractionDigits: 0,
      maximumFractionDigits: isCompact ? 1 : Math.min(decimals, 4),
    });
  }

  // Fixes the scale that the series are drawn on and returns it as functions. The left margin
  // depends on the tick labels, so the ticks come before x and y.
  function drawAxes(config) {
    const { labels, width, height } = config;
    const { min, max } = valueRange(config);
    const step = niceStep(max - min);
    const low = Math.floor(min / step) * step;
    // At least one step above the bottom, which keeps the division in y away from zero. Values
    // from 0 to 870 get an axis from 0 to 1000; all zeros get 0 to 1.
    const high = Math.max(Math.ceil(max / step) * step, low + step);
    const format = axisFormat(config, step, high);
    const ticks = [];
    // Repeated adding collects rounding errors. The half step of tolerance keeps the top tick from
    // being missed.
    for (let tick = low; tick <= high + step / 2; tick += step) ticks.push(Number(tick.toFixed(10)));
    const tickLabels = ticks.map((tick) => format.format(tick));

    const longestTick = Math.max(...tickLabels.map((label) => label.length));
    const left = config.yAxis === false ? 4 : longestTick * CHARACTER_WIDTH + 12;
    const innerWidth = width - left - MARGIN.right;
    const innerHeight = height - MARGIN.top - MARGIN.bottom;
    const band = innerWidth / Math.max(1, labels.length);
    const x = (index) => left + band * index + band / 2;
    // SVG counts y from the top, so the scale is reversed. At a height of 240 the lowest value
    // lies at 216 and the highest at 8.
    const y = (value) => MARGIN.top + innerHeight - ((value - low) / (high - low)) * innerHeight;

    let drawing = '';
    for (const [index, tick] of ticks.entries()) {
      const line = y(tick).toFixed(1);
      drawing += svgElement('line', {
        class: 'chart-grid',
        x1: left,
        x2: width - MARGIN.right,
        y1: line,
        y2: line,
      });
      if (config.yAxis !== false) {
        drawing += svgText('chart-axis', left - 8, y(tick) + 4, 'end', tickLabels[index]);
      }
    }
    drawing += drawCategories(config, x, band);
    // The cursor comes before the series in the drawing and is therefore painted behind them. It
    // stays invisible until markPosition places it.
    drawing += svgElement('rect', {
      class: 'chart-cursor',
      x: 0,
      y: MARGIN.top,
      width: 0,
      height: innerHeight,
      fill: 'var(--muted)',
      opacity: 0,
    });
    return { drawing, x, y, band, left };
  }

  /**
   * Labels below the axis: as many as fit beside each other, and none beyond the edge of the drawing. Long names are
   * shortened when a readable part of them fits below each position, or when fewer than three would fit whole. The
   * tooltip has them whole.
   */
  function drawCategories({ labels, width, height }, x, band) {
    const longest = Math.max(0, ...labels.map((label) => label.length));
    // With 10 labels, the longest of 20 characters, and a band of 50, whole names fit at every 4th
    // position and short ones at every 2nd, with 13 characters. 10 / 4 is below 3, so the names
    // are shortened.
    const everyWhole = Math.max(1, Math.ceil((longest * CHARACTER_WIDTH + 12) / band));
    const everyShort = Math.ceil((7 * CHARACTER_WIDTH + 6) / band);
    const fitting = Math.floor((band * everyShort - 6) / CHARACTER_WIDTH);
    const isWorthwhile = everyShort === 1 || labels.length / everyWhole < 3;
    const isShortened = longest > 14 && fitting < longest && isWorthwhile;
    const every = isShortened ? everyShort : everyWhole;
    const drawn = labels.map((label, index) => {
      if (index % every !== 0) return '';
      const shown =
        isShortened && label.length > fitting ? `${label.slice(0, fitting - 1).trimEnd()}…` : label;
      const half = Math.min(shown.length * CHARACTER_WIDTH, width) / 2;
      // Moves the centre inwards by half the label's width where the text would pass an edge.
      const centre = Math.min(Math.max(x(index), half), width - half);
      return svgText('chart-axis', centre, height - 6, 'middle', shown);
    });
    return drawn.join('');
  }

  // --- Bars ---

  /** A bar between two heights with round corners at either end. */
  function barPath(left, width, baseY, endY, baseRadius, endRadius) {
    // Limits a radius to half the bar's height and width, so the two ends cannot overlap. A value
    // of 0 has no height and gets no corners.
    const fits = (radius) => Math.min(radius, Math.abs(endY - baseY) / 2, width / 2);
    // y grows downwards, so a smaller end lies higher. For a negative bar the end is at the
    // bottom, and the two radii change places.
    const isUp = endY <= baseY;
    const [top, bottom] = isUp ? [endY, baseY] : [baseY, endY];
    const a = fits(isUp ? endRadius : baseRadius);
    const b = fits(isUp ? baseRadius : endRadius);
    const right = left + width;
    return [
      `M ${left} ${top + a} A ${a} ${a} 0 0 1 ${left + a} ${top}`,
      `H ${right - a} A ${a} ${a} 0 0 1 ${right} ${top + a}`,
      `V ${bottom - b} A ${b} ${b} 0 0 1 ${right - b} ${bottom}`,
      `H ${left + b} A ${b} ${b} 0 0 1 ${left} ${bottom - b} Z`,
    ].join(' ');
  }

  function drawBars({ labels, series, stacked }, { x, y, band }) {
    const gap = 4;
    const group = band * 0.8;
    // Bars side by side share 80 percent of the band. Two series in a band of 100 get 38 each with
    // a gap of 4, starting at 0 and 42 within the group.
    const bar = stacked ? group : (group - gap * (series.length - 1)) / series.length;
    const positive = labels.map(() => 0);
    const negative = labels.map(() => 0);
    let drawing = '';
    for (const [seriesIndex, { data, colour }] of series.entries()) {
      // In a stack the first series rounds its base and the last one its end; the joints between
      // them stay straight.
      const baseRadius = !stacked || seriesIndex === 0 ? 4 : 0;
      const endRadius = !stacked || seriesIndex === series.length - 1 ? 4 : 0;
      for (const index of labels.keys()) {
        const value = data[index];
        if (!isNumber(value)) continue;
        // Separate sums let negative values grow down from zero instead of eating into the
        // positive stack.
        const sums = value >= 0 ? positive : negative;
        const base = stacked ? sums[index] : 0;
        const left = x(index) - group / 2 + (stacked ? 0 : seriesIndex * (bar + gap));
        const path = barPath(left, Math.max(1, bar), y(base), y(base + value), baseRadius, endRadius);
        drawing += svgElement('path', { d: path, fill: colour });
        sums[index] += value;
      }
    }
    return drawing;
  }

  // --- Lines and areas ---

  /** A smooth curve through points in order of x that never swings past a value. */
  function monotonePath(points) {
    if (points.length === 0) return '';
    const widths = points.slice(1).map(([x], index) => x - points[index][0]);
    // Divides by the distance in x, so two points must not share the same x.
    const slopes = points.slice(1).map(([, y], index) => (y - points[index][1]) / widths[index]);
    // A peak or a valley gets a flat tangent, which stops the curve from overshooting it.
    // Elsewhere a weighted harmonic mean stays near the gentler slope: 1 and 3 at equal distances
    // give 1.5. End points take the slope of their one neighbour.
    const tangents = points.map((_, index) => {
      const [before, after] = [slopes[index - 1], slopes[index]];
      if (before === undefined || after === undefined) return before ?? after ?? 0;
      if (before * after <= 0) return 0;
      const [h0, h1] = [widths[index - 1], widths[index]];
      return (3 * (h0 + h1)) / ((2 * h1 + h0) / before + (h1 + 2 * h0) / after);
    });
    const curves = widths.map((width, index) => {
      const [x0, y0] = points[index];
      const [x1, y1] = points[index + 1];
      // A cubic Bézier curve has the wanted slope at its ends when the control points lie a third
      // of the width away.
      const third = width / 3;
      const from = `${x0 + third} ${y0 + tangents[index] * third}`;
      return `C ${from} ${x1 - third} ${y1 - tangents[index + 1] * third} ${x1} ${y1}`;
    });
    return [`M ${points[0].join(' ')}`, ...curves].join(' ');
  }

  function areaShape(curve, points, bases, { x, y }, { colour, isStacked }) {
    // Ids count for the whole document, so areas in several charts need different ones for their
    // `url(#…)`.
    const gradient = `g${randomPart()}`;
    const stop = (offset, opacity) =>
      svgElement('stop', { offset, 'stop-color': colour, 'stop-opacity': opacity });
    const definition = svgElement(
      'linearGradient',
      { id: gradient, x1: 0, y1: 0, x2: 0, y2: 1 },
      stop('5%', 0.6) + stop('95%', 0.08),
    );
    // The lower edge runs from right to left, so that it continues where the curve ended.
    // Replacing its M with L joins both edges into one outline.
    const floor = bases.map((base, index) => [x(index), y(base)]).reverse();
    const closing = isStacked
      ? monotonePath(floor).replace('M', 'L')
      : `L ${points.at(-1)[0]} ${y(0)} L ${points[0][0]} ${y(0)}`;
    return (
      svgElement('defs', {}, definition) +
      svgElement('path', { d: `${curve} ${closing} Z`, fill: `url(#${gradient})` })
    );
  }

  function drawLines({ labels, series, stacked, dots, type }, axes) {
    const { x, y } = axes;
    const sums = labels.map(() => 0);
    let drawing = '';
    for (const [seriesIndex, one] of series.entries()) {
      // A copy of the sums as they were below this series, taken before the loop adds to them. The
      // area needs it as its lower edge.
      const bases = [...sums];
      // Keeps null for a gap, so an index in `points` is also the index of a label, as
      // markPosition expects. The curve uses the filtered list and runs across the gap.
      one.points = labels.map((_, index) => {
        const value = one.data[index];
        if (!isNumber(value)) return null;
        if (stacked) sums[index] += value;
        return [x(index), y(bases[index] + value)];
      });
      const points = one.points.filter(Boolean);
      const curve = monotonePath(points);
      if (type === 'area' && points.length > 0) {
        drawing += areaShape(curve, points, bases, axes, { colour: one.colour, isStacked: Boolean(stacked) });
      }
      drawing += svgElement('path', { d: curve, fill: 'none', stroke: one.colour, 'stroke-width': 2 });
      if (dots) {
        drawing += points
          .map(([cx, cy]) => svgElement('circle', { cx, cy, r: 3, fill: one.colour }))
          .join('');
      }
      // An empty group that markPosition fills with the ring and hideTip clears again.
      drawing += svgElement('g', { class: 'chart-hover', 'data-s': seriesIndex });
    }
    return drawing;
  }

  // Axes come first, as the series need their scale. The state hands the same scale and series
  // objects to the tooltip, including the points that drawLines has added by then.
  function drawSeries(config) {
    const axes = drawAxes(config);
    const isBar = config.type === 'bar';
    const drawing = axes.drawing + (isBar ? drawBars(config, axes) : drawLines(config, axes));
    const tips = config.labels.map((label, index) => ({
      label,
      rows: config.series
        .map(({ name, colour, data }) => ({ name, colour, value: data[index] }))
        .filter(({ value }) => isNumber(value)),
    }));
    const { x, band, left } = axes;
    const { series, values, width } = config;
    return {
      drawing,
      legend: series,
      state: { kind: isBar ? 'bar' : 'line', tips, values, width, x, band, left, series },
    };
  }

  // --- Chart ---

  function swatch(colour) {
    const made = document.createElement('span');
    made.className = 'chart-swatch';
    // Only a colour fits here, while `background` would also take the address of a picture.
    made.style.backgroundColor = colour;
    return made;
  }

  function divElement(className, ...content) {
    const made = document.createElement('div');
    made.className = className;
    made.append(...content);
    return made;
  }

  function childOf(chart, className) {
    return chart.querySelector(`:scope > .${className}`);
  }

  // Redraws everything from the stored configuration but reuses the svg and the legend element, so
  // it can run repeatedly.
  function renderChart(chart) {
    const config = readConfig(chart);
    const isRound = config.type === 'donut' || config.type === 'pie';
    const { drawing, legend, state } = isRound ? drawSlices(config) : drawSeries(config);
    let svg = chart.querySelector(':scope > svg:not(.icon)');
    if (!svg) {
      svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
      chart.prepend(svg);
    }
    const names = config.series.map(({ name }) => name).filter(Boolean);
    svg.setAttribute('viewBox', `0 0 ${config.width} ${config.height}`);
    svg.setAttribute('role', 'img');
    svg.setAttribute('aria-label', config.title || names.join(', ') || text('Diagramm', 'Chart'));
    // Replaces the cursor and the hover groups too, so a visible tooltip has to be marked again
    // below.
    svg.innerHTML = drawing;

    let list = childOf(chart, 'chart-legend');
    // `legend: false` prevents a new legend; one that already exists in the markup is still
    // filled.
    if (!list && config.legend !== false) {
      list = divElement('chart-legend');
      chart.append(list);
    }
    list?.replaceChildren(
      ...legend.map(({ name, colour }) => divElement('chart-legend-item', swatch(colour), name)),
    );
    chart._chartState = state;
    // The width that trackChart compares with to decide on a redraw.
    chart._chartWidth = chart.clientWidth;
    // The pointer may rest on a chart that live data redraws.
    if (chart._pointer) showTip(chart, chart._pointer);
  }

  // --- Tooltip ---

  function hideTip(chart) {
    // Forgetting the pointer also stops a later redraw from bringing the tooltip back.
    chart._pointer = null;
    for (const part of chart.querySelectorAll(':scope > .chart-tooltip, .chart-cursor'))
      part.style.opacity = 0;
    for (const group of chart.querySelectorAll('.chart-hover')) group.replaceChildren();
  }

  function markPosition(svg, state, index) {
    const cursor = svg.querySelector('.chart-cursor');
    const isBar = state.kind === 'bar';
    const centre = state.x(index);
    cursor.setAttribute('x', isBar ? centre - state.band / 2 : centre - 0.5);
    cursor.setAttribute('width', isBar ? state.band : 1);
    cursor.setAttribute('fill', isBar ? 'var(--muted)' : 'var(--border)');
    cursor.style.opacity = isBar ? 0.6 : 1;
    for (const group of svg.querySelectorAll('.chart-hover')) {
      const { points, colour } = state.series[group.dataset.s];
      const point = points[index];
      const ring = { fill: colour, stroke: 'var(--background)', 'stroke-width': 2 };
      // A series without a value at this position shows no ring.
      group.innerHTML = point ? svgElement('circle', { cx: point[0], cy: point[1], r: 4, ...ring }) : '';
    }
  }

  /** The index of the label or slice under the pointer, or undefined. */
  function positionAt(svg, state, { clientX, clientY }) {
    if (state.kind === 'slices') {
      // Looks through the whole pile of elements at the point, because the tooltip or the centre
      // text may lie above the slice.
      const slice = document
        .elementsFromPoint(clientX, clientY)
        .find((node) => svg.contains(node) && node.dataset.i);
      return slice?.dataset.i;
    }
    const box = svg.getBoundingClientRect();
    // The svg may be shown at another size than its viewBox. Drawn 600 wide and shown at 300, 160
    // pixels from the left are 320 units; with a left margin of 40 and a band of 70 that is index
    // 4. Outside the plot the index has no entry in `tips`, and showTip hides the tooltip.
    const scale = box.width / state.width || 1;
    return Math.floor(((clientX - box.left) / scale - state.left) / state.band);
  }

  function showTip(chart, pointer) {
    const state = chart._chartState;
    const svg = chart.querySelector(':scope > svg:not(.icon)');
    if (!state || !svg) return;
    const index = positionAt(svg, state, pointer);
    const tip = state.tips[index];
    if (!tip) {
      hideTip(chart);
      return;
    }
    // Keeps just the coordinates, which renderChart passes back in after a redraw.
    chart._pointer = { clientX: pointer.clientX, clientY: pointer.clientY };
    if (state.kind !== 'slices') markPosition(svg, state, index);

    let tooltip = childOf(chart, 'chart-tooltip');
    if (!tooltip) {
      tooltip = divElement('chart-tooltip');
      chart.append(tooltip);
    }
    const rows = tip.rows.map(({ name, value, colour }) => {
      const [label, number] = [document.createElement('span'), document.createElement('strong')];
      label.textContent = name;
      number.textContent = state.values.format(value);
      return divElement('chart-tooltip-row', swatch(colour), label, number);
    });
    const heading = tip.label === undefined ? [] : [divElement('chart-tooltip-label', tip.label)];
    tooltip.replaceChildren(...heading, ...rows);

    const box = chart.getBoundingClientRect();
    const [x, y] = [pointer.clientX - box.left, pointer.clientY - box.top];
    // The tooltip's size is read after its content is set, because it depends on that. In a box of
    // 400, a tooltip of 120 at x = 300 would reach 432, so it moves to the left of the pointer, to
    // 168.
    const isBeyond = x + 12 + tooltip.offsetWidth > box.width;
    const left = isBeyond ? x - tooltip.offsetWidth - 12 : x + 12;
    tooltip.style.left = `${Math.max(0, left)}px`;
    tooltip.style.top = `${Math.max(0, Math.min(y + 12, box.height - tooltip.offsetHeight))}px`;
    tooltip.style.opacity = 1;
  }

  // --- Set-up ---

  function drawSafely(chart) {
    // An error in one chart is logged and does not stop the set-up of the others.
    try {
      renderChart(chart);
    } catch (error) {
      console.error('[tessel] Chart konnte nicht gezeichnet werden', chart, error);
    }
  }

  /** The configuration in the markup, or null when there is none that can be read. */
  function parseSource(chart) {
    // A script element goes before `data-chart`. With neither, the text 'null' parses to null and
    // initChart leaves the chart alone.
    const source = chart.querySelector(':scope > script[type="application/json"]')?.textContent;
    try {
      return JSON.parse(source ?? chart.dataset.chart ?? 'null');
    } catch (error) {
      console.error('[tessel] Chart-JSON ungültig', error);
      return null;
    }
  }

  /** Follows the width of a chart and the pointer over it. Once per chart. */
  function trackChart(chart) {
    new ResizeObserver(() => {
      // Compares the width alone, so a change in height, such as a new legend causes, does not
      // start another drawing.
      if (Math.abs(chart.clientWidth - chart._chartWidth) > 1) drawSafely(chart);
    }).observe(chart);
    chart.addEventListener('pointermove', (event) => showTip(chart, event));
    // A finger taps without moving, and leaves at once: its tooltip stays until the next tap elsewhere.
    chart.addEventListener('pointerdown', (event) => showTip(chart, event));
    chart.addEventListener('pointerleave', (event) => {
      if (event.pointerType !== 'touch') hideTip(chart);
    });
  }

  function initChart(chart) {
    if (chart._chart) return;
    const config = parseSource(chart);
    if (!config) return;
    // Has to be set before drawing, because readConfig reads it. It also marks the chart as set
    // up, so a second `init` adds no listeners.
    chart._chart = config;
    drawSafely(chart);
    trackChart(chart);
  }
  onInit('.chart', initChart);

  document.addEventListener('pointerdown', (event) => {
    for (const tooltip of document.querySelectorAll('.chart > .chart-tooltip')) {
      // A tap inside the same chart is left to that chart's own listener.
      if (!tooltip.parentElement.contains(event.target)) hideTip(tooltip.parentElement);
    }
  });

  tessel.chart = {
    init: initChart,
    update(chart, config) {
      // Live data may arrive before the page is parsed, and so before the chart is set up.
      const isNew = !chart._chart;
      // Merges one level deep: a new `series` replaces the whole list, while labels and options
      // that are not given stay. Setting it also makes a later `init` skip this chart.
      chart._chart = { ...(chart._chart ?? parseSource(chart)), ...config };
      if (isNew) trackChart(chart);
      // Calls renderChart directly, so an error in the new data reaches the caller instead of the
      // console.
      renderChart(chart);
    },
  };
}
// @end
