// What the scenes are built of. Lengths are metres, +y is up. A shape answers how far a point is from its surface.

const float PI = 3.14159265;

uniform float time; // seconds since the film began

const float FAR = 90.;

struct Ray {
  vec3 from;
  vec3 way;
};

/** What a ray met first. A body's normal is found later. */
struct Hit {
  float t;
  vec3 n;
  float kind;
  int who; // the body's number, or -1
};

/** What is felt for, and the egg around it. */
struct Body {
  vec3 at;
  vec3 size;
};

struct Lamp {
  vec3 at;
  vec3 color;
};

struct Surface {
  vec3 color;
  vec3 glow;
  float shine; // how much it mirrors, seen from above
};

Surface matt(vec3 color) { return Surface(color, vec3(0), 0.); }
Surface lit(vec3 glow) { return Surface(vec3(.1), glow, 0.); }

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
  for (int i = 0; i < 4; i++, size *= .5, p = mat2(1.6, 1.2, -1.2, 1.6) * p) sum += size * noise(p);
  return sum;
}

vec2 turn(vec2 p, float angle) {
  float c = cos(angle), s = sin(angle);
  return vec2(c * p.x - s * p.y, s * p.x + c * p.y);
}

void meet(inout Hit hit, float t, vec3 n, float kind) {
  if (t > .01 && t < hit.t) hit = Hit(t, n, kind, -1);
}

/** Everything behind a plane, which is so far from the origin along its normal. */
void wall(inout Hit hit, Ray ray, vec3 n, float far, float kind) {
  float facing = dot(ray.way, n);
  if (facing < 0.) meet(hit, (far - dot(ray.from, n)) / facing, n, kind);
}

void block(inout Hit hit, Ray ray, vec3 at, vec3 size, float kind) {
  vec3 one = 1. / ray.way, middle = (at - ray.from) * one, half_ = abs(one) * size;
  vec3 near = middle - half_, far = middle + half_;
  float t = max(near.x, max(near.y, near.z));
  if (t < min(far.x, min(far.y, far.z))) meet(hit, t, -sign(ray.way) * step(near.yzx, near) * step(near.zxy, near), kind);
}

void ball(inout Hit hit, Ray ray, vec3 at, float radius, float kind) {
  vec3 to = at - ray.from;
  float middle = dot(to, ray.way), inside = radius * radius - dot(to, to) + middle * middle;
  if (inside < 0.) return;
  float t = middle - sqrt(inside);
  meet(hit, t, (ray.way * t - to) / radius, kind);
}

/** A round post that stands on `at`. */
void post(inout Hit hit, Ray ray, vec3 at, float radius, float height, float kind) {
  vec2 to = ray.from.xz - at.xz;
  float a = dot(ray.way.xz, ray.way.xz), b = dot(to, ray.way.xz), inside = b * b - a * (dot(to, to) - radius * radius);
  if (inside < 0.) return;
  float t = (-b - sqrt(inside)) / a, y = ray.from.y + ray.way.y * t - at.y;
  if (y > 0. && y < height) meet(hit, t, vec3(to + ray.way.xz * t, 0).xzy / radius, kind);
}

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

struct Pose {
  float hem; // where the coat ends
  float hair; // its length below the ear
  float step; // how far the feet go, 0 stands
  float phase; // of the step
  vec3 hand; // where the right hand is
  float lean;
};

float leg(vec3 p, float side, Pose pose, float phase) {
  float swing = sin(phase) * pose.step;
  vec3 hip = vec3(side * .085, .88, 0), foot = vec3(side * .09, .07 + max(0., cos(phase)) * pose.step * .35, -swing);
  vec3 knee = mix(hip, foot, .5) - vec3(0, 0, .02 + max(0., cos(phase)) * pose.step * .4);
  float shape = min(rod(p, hip, knee, .085, .062), rod(p, knee, foot, .06, .042));
  return min(shape, rod(p, foot - vec3(0, .03, 0), foot - vec3(0, .035, .14), .042, .03));
}

/** Somebody of 1.7 m who faces -z. */
float person(vec3 p, Pose pose) {
  float legs = min(leg(p, -1., pose, pose.phase), leg(p, 1., pose, pose.phase + PI));
  p.z += pose.lean * max(p.y - .8, 0.);
  p.y -= abs(cos(pose.phase)) * pose.step * .06;
  // Bodies are flat. Squeezed space tells distances too long, hence the factor.
  vec3 squeezed = vec3(p.xy, p.z * 1.4);
  float coat = rod(squeezed, vec3(0, 1.3, 0), vec3(0, 1., 0), .165, .15);
  float sway = sin(pose.phase * 2.) * pose.step * .08;
  coat = melt(coat, rod(squeezed, vec3(0, 1., 0), vec3(0, pose.hem, sway), .15, .16 + .12 * (1. - pose.hem)), .08) * .7;
  coat = max(coat, pose.hem - p.y);
  vec3 q = vec3(abs(p.x), p.yz);
  coat = melt(coat, rod(q, vec3(0, 1.41, 0), vec3(.155, 1.365, 0), .06, .06), .09);
  vec3 left = vec3(-.25, .84, sin(pose.phase) * pose.step * .7 - .03);
  vec3 elbow = vec3(-.25, 1.09, .04 + left.z * .3);
  float arms = min(rod(p, vec3(-.19, 1.35, 0), elbow, .06, .05), rod(p, elbow, left, .05, .036));
  vec3 bent = mix(vec3(.19, 1.35, 0), pose.hand, .52) + vec3(.06, -.1, .05);
  arms = min(arms, min(rod(p, vec3(.19, 1.35, 0), bent, .06, .05), rod(p, bent, pose.hand, .05, .036)));
  float head = egg(p - vec3(0, 1.6, 0), vec3(.08, .112, .098));
  head = melt(head, rod(p, vec3(0, 1.4, .01), vec3(0, 1.53, .005), .052, .046), .04);
  head = melt(head, egg(p - vec3(0, 1.63, .018), vec3(.096, .102, .108)), .02);
  if (pose.hair > 0.) head = melt(head, rod(p, vec3(0, 1.6, .05), vec3(0, 1.6 - pose.hair, .085), .085, .065), .05);
  return min(min(legs, melt(coat, arms, .04)), head);
}

/** What `person` wears, by height. */
vec3 dress(vec3 p, Pose pose, vec3 coat) {
  p.z += pose.lean * max(p.y - .8, 0.);
  if (length(p - pose.hand) < .06) return vec3(.42, .25, .18);
  float hair = rod(p, vec3(0, 1.6, .05), vec3(0, 1.6 - pose.hair, .085), .085, .065);
  bool isHead = length(p - vec3(0, 1.58, 0)) < .19;
  if ((isHead && p.y > 1.55) || (pose.hair > 0. && hair < .012)) return vec3(.02, .014, .012);
  if (isHead && p.y > 1.45) return vec3(.42, .25, .18);
  return p.y < pose.hem + .01 ? vec3(.03, .028, .035) : coat;
}

/** An open umbrella whose stick stands in the origin; it hangs over by its own ribs. */
float umbrella(vec3 p, float radius) {
  float ribs = abs(cos(atan(p.z, p.x) * 4.));
  float r = length(p.xz);
  float dome = abs(p.y + r * r * .42 / radius - .03 * ribs * r) - .012;
  return min(max(dome * .7, r - radius * (.93 + .07 * ribs)), rod(p, vec3(0, .12, 0), vec3(0, -.85, 0), .008, .01));
}

/** What a beam of light, which widens on its way, adds to a ray that crosses it. */
float beam(Ray ray, vec3 from, vec3 axis, float spread, float end) {
  vec3 to = ray.from - from;
  float b = dot(ray.way, axis), d = dot(ray.way, to), e = dot(axis, to), apart = max(1. - b * b, .01);
  float t = clamp((b * e - d) / apart, 0., end), along = max(dot(to + ray.way * t, axis), 0.);
  float width = .1 + along * spread;
  return smoothstep(1., .2, length(to + ray.way * t - axis * along) / width) / (width * max(sqrt(apart), .2));
}

/** A dark line of hills along the horizon: 1 below it, 0 above. */
float hills(vec3 way, float height, float seed) {
  float line = height * (.3 + clouds(vec2(atan(way.x, -way.z) * 2.6 + seed, seed)));
  return smoothstep(.004, -.004, way.y - line);
}

/** The surface of water, which breaks the mirror image into strokes. */
vec3 waves(vec3 p, float height) {
  vec2 q = p.xz * vec2(2.2, 5.);
  vec2 drift = vec2(.35, .6) * time;
  float x = noise(q + drift) + .5 * noise(q * 2.3 + 9. - drift), z = noise(q + 31. - drift) + .5 * noise(q * 2.3 + 47. + drift);
  return normalize(vec3((x - .75) * height * .5, 1, (z - .75) * height));
}
