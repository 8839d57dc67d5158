// What the scenes are built of. Lengths are metres, +y is up. A shape answers how far a point is from its surface.

const float PI = 3.14159265;

struct Lamp {
  vec3 at;
  vec3 color;
  float size; // its own glass casts no shadow
  vec3 aim; // the way it shines, for a spotlight
  float edge; // cosine of the spotlight's cone; -2 shines everywhere
};

struct Surface {
  vec3 color;
  vec3 glow;
  float shine; // how much it mirrors, seen from above
  float blur; // of the mirror image
};

Lamp bulb(vec3 at, vec3 color, float size) { return Lamp(at, color, size, vec3(0), -2.); }
Lamp spot(vec3 at, vec3 to, vec3 color, float edge) { return Lamp(at, color, .1, normalize(to - at), edge); }
Surface matt(vec3 color) { return Surface(color, vec3(0), 0., 0.); }
Surface lit(vec3 glow) { return Surface(vec3(.2), glow, 0., 0.); }

float hash(vec2 p) {
  vec3 q = fract(vec3(p.xyx) * .1031);
  q += dot(q, q.yzx + 33.33);
  return fract((q.x + q.y) * q.z);
}

float noise(vec2 p) {
  vec2 cell = floor(p), f = p - cell;
  f = f * f * (3. - 2. * f);
  return mix(mix(hash(cell), hash(cell + vec2(1, 0)), f.x), mix(hash(cell + vec2(0, 1)), hash(cell + 1.), f.x), f.y);
}

float clouds(vec2 p) {
  float sum = 0., size = .5;
  for (int i = 0; i < 5; i++, size *= .5, p = mat2(1.6, 1.2, -1.2, 1.6) * p) sum += size * noise(p);
  return sum;
}

vec2 turn(vec2 p, float angle) { return mat2(cos(angle), -sin(angle), sin(angle), cos(angle)) * p; }

float box(vec3 p, vec3 size, float round) {
  vec3 q = abs(p) - size + round;
  return length(max(q, 0.)) + min(max(q.x, max(q.y, q.z)), 0.) - round;
}

/** From a to b, as thick as `from` there and `to` here. */
float rod(vec3 p, vec3 a, vec3 b, float from, float to) {
  vec3 along = b - a;
  float t = clamp(dot(p - a, along) / dot(along, along), 0., 1.);
  return length(p - a - along * t) - mix(from, to, t);
}

float drum(vec3 p, float radius, float height) {
  vec2 q = vec2(length(p.xz) - radius, abs(p.y) - height);
  return length(max(q, 0.)) + min(max(q.x, q.y), 0.);
}

float egg(vec3 p, vec3 size) {
  float inner = length(p / size);
  return inner * (inner - 1.) / length(p / (size * size));
}

float melt(float a, float b, float soft) {
  float h = max(soft - abs(a - b), 0.) / soft;
  return min(a, b) - h * h * soft * .25;
}

void add(inout vec2 scene, float distance, float kind) {
  if (distance < scene.x) scene = vec2(distance, kind);
}

/** Somebody of 1.7 m in a coat that ends at `hem`, facing -z; `stride` sets the feet apart, `hair` is its length. */
float person(vec3 p, float hem, float stride, float hair) {
  float near = length(p - vec3(0, .85, 0)) - 1.05;
  if (near > .5) return near;
  vec3 q = vec3(abs(p.x), p.yz);
  float step = stride * sign(p.x);
  float legs = rod(q, vec3(.08, .85, 0), vec3(.085, .08, step), .085, .05);
  legs = min(legs, rod(q, vec3(.085, .05, step + .03), vec3(.1, .04, step - .14), .045, .04));
  // Bodies are flat. Squeezed space tells distances too long, hence the factor.
  vec3 squeezed = vec3(p.xy, p.z * 1.45);
  float coat = rod(squeezed, vec3(0, 1.3, 0), vec3(0, .98, 0), .165, .15);
  coat = melt(coat, rod(squeezed, vec3(0, .98, 0), vec3(0, hem, 0), .15, .15 + .1 * (1. - hem)), .08) * .68;
  coat = max(coat, hem - p.y);
  coat = melt(coat, rod(q, vec3(0, 1.4, 0), vec3(.155, 1.365, 0), .06, .06), .09);
  coat = melt(coat, rod(q, vec3(.19, 1.35, 0), vec3(.25, 1.08, .03), .06, .05), .05);
  coat = melt(coat, rod(q, vec3(.25, 1.08, .03), vec3(.235, .84, -.06), .05, .036), .03);
  float head = egg(p - vec3(0, 1.595, 0), vec3(.082, .115, .1));
  head = melt(head, rod(p, vec3(0, 1.4, .01), vec3(0, 1.52, .005), .05, .048), .04);
  head = melt(head, egg(p - vec3(0, 1.625, .018), vec3(.096, .105, .108)), .02);
  if (hair > 0.) head = melt(head, rod(p, vec3(0, 1.6, .05), vec3(0, 1.6 - hair, .09), .085, .07), .05);
  return min(min(legs, coat), head);
}

/** What `person` wears, by height. */
vec3 dress(vec3 p, vec3 coat, float hem) {
  if (p.y > 1.53 || (p.z > .085 && p.y > 1.3)) return vec3(.02, .014, .012);
  if (p.y > 1.44) return vec3(.42, .25, .18);
  return p.y < hem + .005 ? vec3(.03, .028, .035) : coat;
}

/** An open umbrella whose stick stands in the origin; it hangs over by its own ribs. */
float umbrella(vec3 p, float radius) {
  float ribs = abs(cos(atan(p.z, p.x) * 4.));
  float r = length(p.xz);
  float dome = abs(p.y + r * r * .42 / radius - .03 * ribs * r) - .012;
  return min(max(dome * .7, r - radius * (.93 + .07 * ribs)), rod(p, vec3(0, .12, 0), vec3(0, -.85, 0), .008, .01));
}

/** A far light out of focus. */
float bokeh(vec2 p, vec2 at, float size) {
  float r = length(p - at) / size;
  return smoothstep(1., .88, r) * (.7 + .3 * r * r);
}

/** The surface of water, which breaks the mirror image into strokes. */
vec3 waves(vec3 p, float height) {
  vec2 q = p.xz * vec2(2.2, 5.);
  vec2 slope = vec2(noise(q) + .5 * noise(q * 2.3 + 9.), noise(q + 31.) + .5 * noise(q * 2.3 + 47.)) - .75;
  return normalize(vec3(slope.x * height * .5, 1, slope.y * height));
}
