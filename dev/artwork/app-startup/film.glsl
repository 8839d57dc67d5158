// Light, lens and film. A scene gives: EYE, LOOK, ZOOM, APERTURE, FOCUS, HAZE, LAMPS, build(), look(), lamp() and sky().

uniform vec2 size;
uniform int exposure;
out vec4 pixel;

const float FAR = 90.;
const int SAMPLES = 4;
uint seed;

float random() {
  seed = seed * 747796405u + 2891336453u;
  uint word = ((seed >> ((seed >> 28u) + 4u)) ^ seed) * 277803737u;
  return float((word >> 22u) ^ word) / 4294967296.;
}

float march(vec3 from, vec3 way, float end) {
  float t = .004;
  for (int i = 0; i < 140 && t < end; i++) {
    float gap = build(from + way * t).x;
    if (gap < .0006 * (1. + t * .6)) return t;
    t += gap * .92;
  }
  return FAR + 1.;
}

vec3 normalAt(vec3 p) {
  vec2 e = vec2(1, -1) * .0012;
  return normalize(
    e.xyy * build(p + e.xyy).x + e.yyx * build(p + e.yyx).x + e.yxy * build(p + e.yxy).x + e.xxx * build(p + e.xxx).x);
}

vec3 scattered(vec3 n) {
  float z = random() * 2. - 1., angle = random() * 2. * PI;
  return normalize(n + vec3(sqrt(1. - z * z) * vec2(cos(angle), sin(angle)), z) * .999);
}

/** Light of one lamp that reaches a point. */
vec3 lightAt(vec3 p, Lamp source, out vec3 way) {
  vec3 jitter = vec3(random(), random(), random()) - .5;
  vec3 to = source.at + jitter * source.size - p;
  float far = length(to);
  way = to / far;
  float cone = source.edge < -1. ? 1. : smoothstep(source.edge, mix(source.edge, 1., .35), dot(-way, source.aim));
  if (cone <= 0. || march(p, way, far - source.size) < FAR) return vec3(0);
  return source.color * cone * exp(-HAZE * far) / (far * far + .01);
}

/** The stretch of a way that runs through a lamp's cone. */
vec2 beam(vec3 from, vec3 way, float end, Lamp source) {
  if (source.edge < -1.) return vec2(0, end);
  vec3 o = from - source.at;
  float along = dot(way, source.aim), ahead = dot(o, source.aim), edge = source.edge * source.edge;
  float a = along * along - edge, b = ahead * along - edge * dot(o, way), c = ahead * ahead - edge * dot(o, o);
  float root = b * b - a * c;
  if (root < 0.) return vec2(0);
  float first = (-b - sqrt(root)) / a, last = (-b + sqrt(root)) / a;
  if (a > 0.) return clamp(along > 0. ? vec2(last, end) : vec2(0, first), 0., end);
  // The cone's mirror image behind the lamp is dark.
  return ahead + along * first < 0. ? vec2(0) : clamp(vec2(last, first), 0., end);
}

/** Haze on the way, lit by one lamp; most samples fall where the lamp is near. */
vec3 hazeLight(vec3 from, vec3 way, float end, Lamp source) {
  float middle = dot(source.at - from, way), off = max(length(from + way * middle - source.at), .02);
  vec2 stretch = beam(from, way, end, source);
  if (stretch.y <= stretch.x) return vec3(0);
  float a = atan(stretch.x - middle, off), b = atan(stretch.y - middle, off);
  float t = off * tan(mix(a, b, random()));
  vec3 unused;
  vec3 light = lightAt(from + way * (middle + t), source, unused);
  return light * HAZE * exp(-HAZE * (middle + t)) * (b - a) * (off * off + t * t) / off * .16;
}

vec3 trace(vec3 from, vec3 way) {
  vec3 light = vec3(0), through = vec3(1);
  for (int bounce = 0; bounce < 3; bounce++) {
    float t = march(from, way, FAR);
    Lamp source = lamp(int(random() * float(LAMPS)));
    if (bounce == 0 && HAZE > 0.) light += hazeLight(from, way, min(t, 40.), source) * float(LAMPS);
    if (t > FAR) return light + through * sky(way);
    through *= exp(-HAZE * t);
    vec3 p = from + way * t, n = normalAt(p);
    Surface surface = look(build(p).y, p, n);
    light += through * (bounce == 0 ? surface.glow : min(surface.glow, 6.));
    from = p + n * .004;
    float mirror = surface.shine * (.25 + .75 * pow(1. - max(dot(n, -way), 0.), 4.));
    if (random() < mirror) {
      way = normalize(reflect(way, n) + (vec3(random(), random(), random()) - .5) * surface.blur);
      continue;
    }
    through *= surface.color;
    vec3 toLamp;
    vec3 direct = lightAt(from, source, toLamp) * float(LAMPS);
    light += through * direct * max(dot(n, toLamp), 0.) * .32;
    way = scattered(n);
  }
  return light;
}

void main() {
  seed = uint(gl_FragCoord.x) * 1973u + uint(gl_FragCoord.y) * 9277u + uint(exposure) * 26699u + 1u;
  random();
  vec3 forward = normalize(LOOK - EYE), side = normalize(cross(forward, vec3(0, 1, 0))), up = cross(side, forward);
  vec3 sum = vec3(0);
  for (int i = 0; i < SAMPLES; i++) {
    vec2 at = (2. * (gl_FragCoord.xy - .5 + vec2(random(), random())) - size) / size.y;
    vec3 way = normalize(forward * ZOOM + side * at.x + up * at.y);
    float r = sqrt(random()) * APERTURE, angle = random() * 2. * PI;
    vec3 lens = (side * cos(angle) + up * sin(angle)) * r;
    vec3 sharp = way * FOCUS / dot(way, forward);
    sum += min(trace(EYE + lens, normalize(sharp - lens)), 7.);
  }
  pixel = vec4(sum, SAMPLES);
}
